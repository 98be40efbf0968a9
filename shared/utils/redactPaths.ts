// Takes the places of this computer's files out of whatever may leave it: log lines, crash reports, bug reports.

// Applied in this order. Web addresses and relative paths stay; whatever names a place on this computer goes.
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

/** The text with every absolute path replaced by "<path>". */
export function redactPaths(text: string): string {
  // Every pattern needs a separator or an encoded one, and most texts have none.
  if (!/[\\/%]/.test(text)) return text;
  return PATH_PATTERNS.reduce((result, pattern) => result.replace(pattern, '<path>'), text);
}

/**
 * What the patterns leave of a path: names go on after a blank, an accent or a sign such as "@" or "&". Up to a
 * quote or a colon, whatever another separator follows belongs to it; a little too much is taken rather than a name left.
 */
const PATH_REST = /<path>(?:[^\n"'`<>:]*(?:[\\/]|[)\]}\u0080-\uffff]<path>)[^\s"'`<>:,;)\]}]*|[^\s"'`<>:,;)\]}]+)+/g;
/** As file errors quote a path whose last name has blanks. */
const QUOTED_PATH_REST = /(["'`])<path>[^\n"'`<>:]+\1/g;
/** Who signs in to a web address, and what is asked there: both may be keys. */
const ADDRESS_SECRETS = /\b(https?|wss?|ssh|git):\/\/(?:[^\s/?#@"'<>]*@)?([^\s?#"'<>]*)(?:[?#][^\s"'<>]*)?/gi;

/** For what leaves this computer: the text without paths, without what is left of them, and without addresses' keys. */
export const redactText = (text: string): string =>
  redactPaths(text)
    .replace(PATH_REST, '<path>')
    .replace(QUOTED_PATH_REST, '$1<path>$1')
    .replace(ADDRESS_SECRETS, '$1://$2');

/** Does so, in place, with every text inside a list or record. */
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
 * A program's file as a report may name it: within the user's home without the user's name, elsewhere by its own name
 * alone. What has passed once passes unchanged.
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
