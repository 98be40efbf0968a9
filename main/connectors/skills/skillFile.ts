// Reads what a skill's file says of the skill, line by line as the agent does: a YAML library would accept other files
// and read other names.
import { readRegularFile } from '@/main/core/openFile';

const FIELDS_END_BY = 64 * 1024;

/** The candidate is no skill, or its name is taken. */
export class SkillValidationError extends Error {}

/** The flat fields at the start of the text, between two lines of dashes. */
export function parseFrontmatterFields(text: string): Record<string, string> {
  const opening = /^---[ \t]*\r?\n/.exec(text)?.[0].length;
  if (opening === undefined) return {};
  const closing = text.indexOf('\n---', opening - 1);
  if (closing === -1) return {};
  const fields = text
    .slice(opening, closing)
    .split('\n')
    // Nothing stands before a key: what is indented belongs to the line above.
    .map((line) => /^([\w-]+):[ \t]*([^]*)$/.exec(line.trimEnd()))
    .filter((field) => field !== null);
  return Object.fromEntries(fields.map(([, key, value]) => [key, plainValue(value ?? '')]));
}

function plainValue(value: string): string {
  // The text itself stands in the indented lines that follow.
  if (/^[>|][+-]?$/.test(value)) return '';
  return /^(["'])([^]*)\1$/.exec(value)?.[2] ?? value;
}

/** The rest of a long file is left alone: every change in the skills folder has all skills read again. */
export const readSkillStart = async (file: string): Promise<string> =>
  (await readRegularFile(file, FIELDS_END_BY)).toString('utf8');

export async function readValidSkillFile(file: string): Promise<string> {
  const text = await readSkillStart(file);
  if (!text.startsWith('---')) throw new SkillValidationError('must start with a --- frontmatter block');
  if (!parseFrontmatterFields(text).name) throw new SkillValidationError('frontmatter is missing "name"');
  return text;
}
