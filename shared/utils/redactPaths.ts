// Removes local file paths from everything that may leave this computer: log lines, crash reports and bug reports.

// Applied in this order. They match absolute local paths, but not web addresses or relative paths.
const PATH_PATTERNS = [
  // file:// addresses
  /file:\/\/[^\s"'<>]+/gi,
  // percent-encoded paths
  /%(?:2F|2f|5C|5c)(?:[\w.-]|%[0-9A-Fa-f]{2})+/g,
  // \\host\share\…
  /(?<![:\w])[\\/]{2}[^\s\\/]+[\\/](?:[^\s\\/]+[\\/])*[^\s\\/]*/g,
  // C:\folder\file:line:column
  /[A-Za-z]:[\\/](?:[^\s\\/:*?"<>|]+[\\/])+(?:[^\s\\/:*?"<>|]+)?(?::\d+(?::\d+)?)?/g,
  // /folder with blanks/file:line:column
  /(?<![.\w\\/])\/(?:[\w.+-]+(?: [\w.+-]+)*\/)*[\w.+-]+(?::\d+(?::\d+)?)?\/?/g,
];

/** Replaces every absolute path with "<path>". */
export function redactPaths(text: string): string {
  // Every pattern requires a separator, plain or encoded, and most texts contain none.
  if (!/[\\/%]/.test(text)) return text;
  return PATH_PATTERNS.reduce((result, pattern) => result.replace(pattern, '<path>'), text);
}

/**
 * Matches the rest of a path that the patterns above have not matched, because they stop at a space, an accent or a
 * character such as "@" or "&". Text that is followed by another separator belongs to the path, unless there is a quote
 * or a colon in between. Removing too much is better than leaving part of a name.
 */
const PATH_REST = /<path>(?:[^\n"'`<>:]*(?:[\\/]|[)\]}\u0080-\uffff]<path>)[^\s"'`<>:,;)\]}]*|[^\s"'`<>:,;)\]}]+)+/g;
/** Matches a quoted path whose last name contains spaces, as in file-system errors. */
const QUOTED_PATH_REST = /(["'`])<path>[^\n"'`<>:]+\1/g;
/** Matches the credentials and the query of a web address. Both may contain keys. */
const ADDRESS_SECRETS = /\b(https?|wss?|ssh|git):\/\/(?:[^\s/?#@"'<>]*@)?([^\s?#"'<>]*)(?:[?#][^\s"'<>]*)?/gi;

/**
 * Matches an apostrophe inside a word, or between a removed path and its rest, and the way to write one in a shell
 * command, as git does. All others may be quotes.
 */
const APOSTROPHE = /'\\+''|(?<=[\w>\u0080-\uffff])'(?=[\w\u0080-\uffff])/g;
/** Replaces apostrophes for a moment, because the patterns above stop at quotes. Texts don't contain this character. */
const APOSTROPHE_MARK = '\ue000';

/** For text that leaves this computer: removes paths, what is left of them, and keys in web addresses. */
export const redactText = (text: string): string =>
  redactPaths(text.replace(APOSTROPHE, APOSTROPHE_MARK))
    .replace(PATH_REST, '<path>')
    .replace(QUOTED_PATH_REST, '$1<path>$1')
    .replace(ADDRESS_SECRETS, '$1://$2')
    .replaceAll(APOSTROPHE_MARK, "'");

/** Applies `redactPaths` to every string in a list or record, in place. */
export function redactDeep(value: unknown): void {
  if (typeof value !== 'object' || value === null) return;
  const members = value as Record<string, unknown>;
  for (const [name, member] of Object.entries(members)) {
    if (typeof member === 'string') members[name] = redactPaths(member);
    else redactDeep(member);
  }
}

const SAFE_SCHEME = /^(?:vexel|app|https?):\/\//;
const HOME_USER_SEGMENT = /^((?:file:\/\/)?\/?(?:[A-Za-z]:[\\/])?(?:Users|home)[\\/])[^\\/]+/;
const UNKNOWN_SCHEME = /^(?!file:)[A-Za-z][A-Za-z\d+.-]*:\/\//;
const HOME_SEGMENT = /([\\/])(?:Users|home)[\\/][^\\/].*$/s;
const ABSOLUTE_PATH = /^(?:[\\/]|[A-Za-z]:[\\/]|file:)/i;

/**
 * Redacts a source file's path for reports. Inside the user's home only the user's name is removed; elsewhere only the
 * file name is left. Applying this again changes nothing.
 */
export function redactFramePath(path: string): string {
  if (SAFE_SCHEME.test(path)) return path;
  if (HOME_USER_SEGMENT.test(path)) return path.replace(HOME_USER_SEGMENT, '$1<redacted>');
  if (UNKNOWN_SCHEME.test(path)) return path.replace(HOME_SEGMENT, '$1<path>');
  return ABSOLUTE_PATH.test(path) ? toBasename(path) : path;
}

function toBasename(path: string): string {
  const trimmed = path.replace(/^file:\/\/\/?/, '').replace(/[\\/]+$/, '');
  return trimmed.slice(trimmed.search(/[^\\/]*$/)) || path;
}
