// Reads the choices in a form field's `oneOf`: the user sees a text, and the agent receives the value for it.
import { isRecord } from '../utils/unknownValues';

interface FormChoice {
  text: string;
  value: string;
}

/** The user's answer contains only the text, so choices with the same title also show their value. */
export function readFormChoices(oneOf: readonly unknown[]): FormChoice[] {
  const choices = oneOf.filter(isRecord).flatMap(({ title, const: constant }) => {
    const value = typeof constant === 'string' ? constant : undefined;
    const text = typeof title === 'string' ? title : value;
    return text === undefined ? [] : [{ text, value }];
  });
  const uses = new Map<string, number>();
  for (const { text } of choices) uses.set(text, (uses.get(text) ?? 0) + 1);
  return choices.map(({ text, value = text }) => ({
    text: uses.get(text) === 1 || value === text ? text : `${text} (${value})`,
    value,
  }));
}
