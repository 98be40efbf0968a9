// The editor draws an empty line after a final line break, but git doesn't count it as a line of the file.

/** Removes the final line break from both versions, unless that would hide a change. */
export function withoutLastBreak(original: string, modified: string): [original: string, modified: string] {
  const isEnded = (text: string) => text === '' || text.endsWith('\n');
  const cut = (text: string) => text.replace(/\r?\n$/, '');
  const hidesChange = !isEnded(original) || !isEnded(modified) || cut(original) === cut(modified);
  return hidesChange ? [original, modified] : [cut(original), cut(modified)];
}
