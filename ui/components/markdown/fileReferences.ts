// Files as texts name them: in the agent's Markdown, and in what a tool call says of its path, lines, command and changed
// lines. Path arithmetic here is on text alone.
import type { ToolCallLocation } from '@/shared/types/toolCall';
import { isAbsolutePath, relativeToCwd, toAbsolutePath } from '@/shared/utils/filePaths';
import type { LineRange } from '@/ui/foundation/panel/fileRevealStore';

export interface FileRef {
  path: string;
  range?: LineRange;
}

type Args = Readonly<Record<string, unknown>> | null | undefined;
type Locations = readonly ToolCallLocation[] | null | undefined;
type Folder = string | null | undefined;

// ---- Paths

export const toForwardSlashes = (path: string): string => path.replaceAll('\\', '/');

export const getRoot = (path: string): string => /^(?:\/|[A-Za-z]:\/)/.exec(path)?.[0] ?? '';

/** Resolves `.` and `..` by the text alone; backslashes are the caller's to convert first. */
export function normalizePath(path: string): string {
  const root = getRoot(path);
  const parts: string[] = [];
  for (const part of path.slice(root.length).split('/')) {
    if (part === '' || part === '.') continue;
    if (part !== '..') parts.push(part);
    else if (parts.length > 0 && parts.at(-1) !== '..') parts.pop();
    else if (root === '') parts.push(part);
  }
  return root + parts.join('/');
}

export const resolveAgainstCwd = (path: string, cwd: Folder): string =>
  normalizePath(toForwardSlashes(toAbsolutePath(cwd, path)));

/** A path as the user sees it: relative to the session's folder where it lies inside. */
export function stripCwdPrefix(path: string, cwd: Folder): string {
  if (!cwd || path === '') return path;
  const folder = normalizePath(toForwardSlashes(cwd));
  if (folder === '') return path;
  const full = normalizePath(toForwardSlashes(path));
  if (full === folder) return '.';
  if (folder === getRoot(folder) && full.startsWith(folder)) return full.slice(folder.length);
  return relativeToCwd(folder, full) ?? (full || '.');
}

// ---- In running text

export function decodeHref(href: string): string {
  try {
    return decodeURIComponent(href);
  } catch {
    return href;
  }
}

/** A text that is longer names no file. */
const MAX_MENTION_LENGTH = 255;

/** A path with the lines that may follow it: `a.c:12`, `a.c:L10-L20`. */
const FILE_REF = /^(.+?)(?::L?(\d+)(?:-L?(\d+))?)?$/;

export function parseFileRef(text: string): FileRef | undefined {
  const [, path, start, end] = FILE_REF.exec(text.trim()) ?? [];
  if (path === undefined) return undefined;
  if (start === undefined) return { path };
  return { path, range: { start: Number(start), ...(end !== undefined && { end: Number(end) }) } };
}

/** `https://…` and `mailto:…` are none, while `C:\a.c` is one. */
const SCHEME = /^[a-z](?:[a-z\d+.-]*:\/\/|[a-z\d+-]*:(?![/\\]))/i;

/** Only a text with a folder or an extension is taken for a file; whether there is one is not asked. */
export function parseMentionAsFileRef(text: string): FileRef | undefined {
  const mention = text.trim();
  if (mention.length > MAX_MENTION_LENGTH || SCHEME.test(mention)) return undefined;
  const ref = parseFileRef(mention);
  return ref && /\/|\.[a-z\d]+$/i.test(ref.path) ? ref : undefined;
}

/** The same with an absolute path; nothing for a relative one while the session's folder is unknown. */
export function resolveMentionToFileRef(path: string, range: LineRange | undefined, cwd: Folder): FileRef | undefined {
  if (!cwd && !isAbsolutePath(path)) return undefined;
  return { path: resolveAgainstCwd(path, cwd), ...(range && { range }) };
}

// ---- Arguments of tool calls

const PATH_KEYS = ['path', 'file', 'filePath', 'target'];

const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== '';

export function extractStringArg(args: Args, keys: readonly string[]): string | undefined {
  return keys.map((key) => args?.[key]).find(isFilledText);
}

export function extractPath(args: Args, cwd?: Folder): string | undefined {
  const path = extractStringArg(args, PATH_KEYS);
  return path === undefined ? undefined : stripCwdPrefix(path, cwd);
}

export function locationPath(locations: Locations, cwd?: Folder): string | undefined {
  const path = locations?.[0]?.path;
  return path ? stripCwdPrefix(path, cwd) : undefined;
}

/** The command line of a tool call, or the first text among its arguments when it has no such argument. */
export function extractCommand(args: Args): string {
  const command = args?.command ?? args?.cmd;
  return isFilledText(command) ? command : (Object.values(args ?? {}).find(isFilledText) ?? '');
}

export function countDiffLines(content: string | null | undefined): { added: number; removed: number } | undefined {
  let added = 0;
  let removed = 0;
  for (const line of (content ?? '').split('\n')) {
    if (line.startsWith('+++') || line.startsWith('---')) continue;
    if (line.startsWith('+')) added += 1;
    else if (line.startsWith('-')) removed += 1;
  }
  return added + removed > 0 ? { added, removed } : undefined;
}

/** The full path to open; nothing for a relative path while the session's folder is unknown. */
export function absoluteFileRefPath(args: Args, locations: Locations, cwd: Folder): string | undefined {
  const raw = extractStringArg(args, PATH_KEYS) ?? locations?.[0]?.path;
  if (!raw || (!cwd && !isAbsolutePath(raw))) return undefined;
  return resolveAgainstCwd(raw, cwd);
}

export function firstFiniteNumber(value: unknown): number | undefined {
  if (typeof value !== 'number' && typeof value !== 'string') return undefined;
  const number = Number(value);
  return Number.isFinite(number) ? number : undefined;
}

export const argNumber = (args: Args, key: string): number | undefined => firstFiniteNumber(args?.[key]);

export function extractLineRange(args: Args, locations: Locations): LineRange | undefined {
  const start = firstFiniteNumber(locations?.[0]?.line) ?? argNumber(args, 'start') ?? argNumber(args, 'offset') ?? 0;
  const limit = argNumber(args, 'limit');
  const end = argNumber(args, 'end') ?? (limit === undefined ? undefined : start + limit);
  if (start === 0 && end === undefined) return undefined;
  const first = Math.max(1, start);
  return end === undefined ? { start: first } : { start: first, end: Math.max(end, first) };
}

export function formatFileRef(path: string, range?: LineRange): string {
  if (range?.end) return `${path}:${range.start}-${range.end}`;
  return range?.start ? `${path}:${range.start}` : path;
}
