// The members of a form field's `oneOf`: the user chooses a text, and the agent gets the value behind it.
import { isRecord } from '../utils/unknownValues';

interface FormChoice {
  text: string;
  value: string;
}

/** An answer is known by its text alone, so members that share a title show their values too. */
export function readChoices(oneOf: readonly unknown[]): FormChoice[] {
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
