// Chooses the card that shows a question of the agent. The agent sends a form schema; the application shows a
// confirmation, a single choice, a multiple choice or one line of text.
import type { MainEventOf } from '@/bridge/events';
import type { ElicitationParams } from '@/main/sessionProvider/types';
import { readFormChoices } from '@/shared/acp/formChoices';
import { isRecord } from '@/shared/utils/unknownValues';

export interface ElicitationForm {
  kind: 'confirm' | 'select' | 'multiSelect' | 'input';
  /** Shown as the question instead of the message. */
  title?: string;
  options?: string[];
  placeholder?: string;
}

/** Converts a question into the event that shows it. */
export function describeElicitation(
  id: string,
  sessionId: string | null,
  { message, schema, subagentSessionId }: ElicitationParams,
): MainEventOf<'elicitationRequest'> {
  const { title = message, ...form } = classifyElicitation(schema, message);
  return { type: 'elicitationRequest', id, sessionId, subagentSessionId, title, ...form };
}

const texts = (values: unknown[]): string[] => values.filter((value) => typeof value === 'string');

export function classifyElicitation(schema: Record<string, unknown>, message: string): ElicitationForm {
  const properties = isRecord(schema.properties) ? Object.values(schema.properties).filter(isRecord) : [];
  if (properties.some(({ type }) => type === 'boolean')) return { kind: 'confirm' };
  const fields = properties.filter(({ type }) => type === 'string');
  const choice = fields.find((field) => Array.isArray(field.oneOf) || Array.isArray(field.enum));
  if (choice) return { kind: 'select', options: extractSelectOptions(choice) };
  const [field] = fields;
  if (!field) return { kind: 'confirm' };
  const description = typeof field.description === 'string' ? field.description : '';
  if (description.includes('comma-separated')) {
    const { question, options } = parseNumberedOptionsWithQuestion(message);
    if (options.length > 0) return { kind: 'multiSelect', title: question, options };
  }
  return { kind: 'input', ...(description && { placeholder: description }) };
}

function extractSelectOptions({ oneOf, enum: values }: Record<string, unknown>): string[] {
  if (!Array.isArray(oneOf)) return Array.isArray(values) ? texts(values) : [];
  return readFormChoices(oneOf).map(({ text }) => text);
}

/** Splits a message into the question and the numbered answers below it. */
export function parseNumberedOptionsWithQuestion(message: string): { question: string; options: string[] } {
  const lines = message.split('\n');
  const answers = lines.map((line) => /^\d+\.\s+(.+)$/.exec(line.trim())?.[1]?.trim());
  const firstAnswer = answers.findIndex((answer) => answer !== undefined);
  return {
    question: (firstAnswer < 0 ? lines : lines.slice(0, firstAnswer)).join('\n').replace(/\n+$/, ''),
    options: answers.filter((answer) => answer !== undefined),
  };
}
