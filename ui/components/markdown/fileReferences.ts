// Finds references to files in text: in the agent's Markdown, and in a tool call's path, lines, command and diff. Paths
// are only processed as text, without access to the disk.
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

/** Resolves `.` and `..` without access to the disk. The caller has to convert backslashes first. */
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

/** Returns a path as the user sees it: relative to the session's folder if it is inside that folder. */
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

/** Longer text isn't treated as the name of a file. */
const MAX_MENTION_LENGTH = 255;

/** A path that may be followed by lines: `a.c:12`, `a.c:L10-L20`, `a.c#L12`, or by a line and a column: `a.c:12:5`. */
const FILE_REF = /^(.+?)(?:(?::L?|#L)(\d+)(?:-L?(\d+)|:\d+)?)?$/;

export function parseFileRef(text: string): FileRef | undefined {
  const [, path, start, end] = FILE_REF.exec(text.trim()) ?? [];
  if (path === undefined) return undefined;
  if (start === undefined) return { path };
  return { path, range: { start: Number(start), ...(end !== undefined && { end: Number(end) }) } };
}

/** Matches `https://…` and `mailto:…`, but not `C:\a.c`. */
const SCHEME = /^[a-z](?:[a-z\d+.-]*:\/\/|[a-z\d+-]*:(?![/\\]))/i;

/** Treats text as a file only if it has a folder or an extension. Doesn't check whether the file exists. */
export function parseMentionAsFileRef(text: string): FileRef | undefined {
  const mention = text.trim();
  if (mention.length > MAX_MENTION_LENGTH || SCHEME.test(mention)) return undefined;
  const ref = parseFileRef(mention);
  return ref && /\/|\.[a-z\d]+$/i.test(ref.path) ? ref : undefined;
}

/** Makes the path absolute. Returns undefined for a relative path while the session's folder is unknown. */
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

/** Returns the command line of a tool call, or its first text argument if it has no command. */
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

/** Returns the absolute path to open, or undefined for a relative path while the session's folder is unknown. */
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
