// Reads a skill's metadata as the agent does. A YAML library would give different results.
import { readRegularFile } from '@/main/core/openFile';

const MAX_FRONTMATTER_BYTES = 64 * 1024;

/** The file is not a valid skill, or its name is already used. */
export class SkillValidationError extends Error {}

/** The top-level fields at the start of the text, between two lines of dashes. */
export function parseFrontmatterFields(text: string): Record<string, string> {
  const opening = /^---[ \t]*\r?\n/.exec(text)?.[0].length;
  if (opening === undefined) return {};
  const closing = text.indexOf('\n---', opening - 1);
  if (closing === -1) return {};
  const fields = text
    .slice(opening, closing)
    // Keys are never indented: an indented line continues the previous one.
    .split(/\n(?=\S)/)
    .map((field) => /^([\w-]+):([^]*)$/.exec(field))
    .filter((field) => field !== null);
  return Object.fromEntries(fields.map(([, key, value]) => [key, plainValue(value ?? '')]));
}

function plainValue(value: string): string {
  const text = value
    // A text that begins in the next line may have a sign before it, which says how its lines are joined.
    .replace(/^\s*[>|][-+\d]*\s*(?:\n|$)/, '')
    .replace(/\r?\n\s*/g, ' ')
    .trim();
  return /^(["'])([^]*)\1$/.exec(text)?.[2] ?? text;
}

/** Reads only the start of the file, because every change in the skills folder causes all skills to be read again. */
export const readSkillStart = async (file: string): Promise<string> =>
  (await readRegularFile(file, MAX_FRONTMATTER_BYTES)).toString('utf8');

export async function readValidSkillFile(file: string): Promise<string> {
  const text = await readSkillStart(file);
  if (!text.startsWith('---')) throw new SkillValidationError('must start with a --- frontmatter block');
  if (!parseFrontmatterFields(text).name) throw new SkillValidationError('frontmatter is missing "name"');
  return text;
}
