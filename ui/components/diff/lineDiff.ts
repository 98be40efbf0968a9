// The line diff of one file: calculated from two versions, counted, and collapsed for display.
import { REPLACEMENT_CHARACTER } from '@/shared/types/git';

export interface DiffLine {
  type: 'add' | 'del' | 'ctx' | 'collapse';
  /** The number of a deleted line in the old text, or of any other line in the new text. A `collapse` row has none. */
  ln: number | '';
  code: string;
  /** How many unchanged lines a `collapse` row replaces. */
  count?: number;
  /** Set in git's diff if no line break follows, which is only possible at the end of a text. */
  isUnended?: true;
}

export interface LineStats {
  additions: number;
  deletions: number;
}

export interface FileDiffModel extends LineStats {
  path: string;
  /** Set if the file was renamed or copied. */
  oldPath?: string;
  lines: DiffLine[];
  /** Changes that can't be seen in the lines, one sentence each. */
  notes?: string[];
  /** An untracked file that has no lines to count. */
  binary?: boolean;
  /** The lines are not the whole change, for example because git only reports that a binary file differs. */
  isIncomplete?: true;
}

/** Text with more lines is treated as completely replaced, because a comparison takes time for each pair of lines. */
export const MAX_LCS_LINES = 4000;

export function diffTextsToFileModel(path: string, oldText?: string | null, newText?: string | null): FileDiffModel {
  const oldLines = splitLines(oldText ?? '');
  const newLines = splitLines(newText ?? '');
  const isTooLong = Math.max(oldLines.length, newLines.length) > MAX_LCS_LINES;
  const lines = isTooLong ? naiveAllReplace(oldLines, newLines) : lcsDiffLines(oldLines, newLines);
  return { path, ...countFileLineStats(lines), lines };
}

/** A final line break doesn't start another line. A carriage return is part of its line. */
function splitLines(text: string): string[] {
  const lines = text.split('\n');
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

const naiveAllReplace = (oldLines: string[], newLines: string[]): DiffLine[] => [
  ...oldLines.map((code, index): DiffLine => ({ type: 'del', ln: index + 1, code })),
  ...newLines.map((code, index): DiffLine => ({ type: 'add', ln: index + 1, code })),
];

/**
 * Finds the longest common subsequence, from the last line to the first. If the next line could be an added or a
 * deleted one, this chooses the added one, so that a changed passage begins with its deleted lines. Don't skip the
 * common beginning to save time: among equal lines, this would match different ones.
 */
function lcsDiffLines(oldLines: string[], newLines: string[]): DiffLine[] {
  const isSpare = compareLines(oldLines, newLines);
  const rows: DiffLine[] = [];
  let i = oldLines.length;
  let j = newLines.length;
  while (i > 0 || j > 0) {
    if (i > 0 && j > 0 && oldLines[i - 1] === newLines[j - 1]) {
      rows.push({ type: 'ctx', ln: j, code: newLines[--j]! });
      i--;
    } else if (j > 0 && isSpare(i, j)) rows.push({ type: 'add', ln: j, code: newLines[--j]! });
    else rows.push({ type: 'del', ln: i, code: oldLines[--i]! });
  }
  return rows.reverse();
}

/**
 * Returns a function that says whether new line `j` can be left out without shortening the longest common subsequence
 * of the first `i` old lines and the first `j` new lines. The usual table of lengths is stored with one bit for each
 * cell, so the largest table takes 2 MB. An addition with carry calculates 32 cells of a row from the row above
 * (Crochemore, Iliopoulos, Pinzon and Reid, 2001).
 */
function compareLines(oldLines: string[], newLines: string[]): (i: number, j: number) => boolean {
  const words = Math.ceil(newLines.length / 32);
  /**
   * A row for each distinct line, with a bit for every position of this line in the new version. The first row is for
   * lines that the new version doesn't contain.
   */
  const places = new Uint32Array((newLines.length + 1) * words);
  const rowStarts = new Map(newLines.map((line, index) => [line, (index + 1) * words]));
  newLines.forEach((line, index) => (places[rowStarts.get(line)! + (index >>> 5)]! |= 1 << (index & 31)));

  const table = new Uint32Array((oldLines.length + 1) * words).fill(0xffffffff, 0, words);
  oldLines.forEach((line, row) => {
    const start = rowStarts.get(line) ?? 0;
    let carry = 0;
    for (let word = 0; word < words; word++) {
      const above = table[row * words + word]!;
      const match = places[start + word]!;
      const sum = above + ((above & match) >>> 0) + carry;
      carry = sum > 0xffffffff ? 1 : 0;
      table[(row + 1) * words + word] = sum | (above & ~match);
    }
  });
  return (i, j) => (table[i * words + ((j - 1) >>> 5)]! & (1 << ((j - 1) & 31))) !== 0;
}

/**
 * Returns the new text. If the diff belongs to another text, or git's output could not be decoded, the result is null.
 */
export function applyFileDiff(text: string, diff: readonly DiffLine[]): string | null {
  const oldLines = text.match(/[^\n]*\n|[^\n]+/g) ?? [];
  const newLines: string[] = [];
  let at = 0;
  for (const { type, ln, code, isUnended } of diff) {
    if (code.includes(REPLACEMENT_CHARACTER)) return null;
    while ((type === 'del' ? at : newLines.length) + 1 < Number(ln)) {
      if (at === oldLines.length) return null;
      newLines.push(oldLines[at++]!);
    }
    const line = isUnended ? code : `${code}\n`;
    if (type !== 'add' && oldLines[at++] !== line) return null;
    if (type !== 'del') newLines.push(line);
  }
  return newLines.concat(oldLines.slice(at)).join('');
}

export function countFileLineStats(lines: readonly DiffLine[]): LineStats {
  const count = (type: DiffLine['type']) => lines.filter((line) => line.type === type).length;
  return { additions: count('add'), deletions: count('del') };
}

/** Keeps `keep` lines at each end of a long run of unchanged lines, and replaces the others with a `collapse` row. */
export function collapseContext(lines: readonly DiffLine[], keep = 3): DiffLine[] {
  const shown: DiffLine[] = [];
  let run = 0;
  lines.forEach((line, index) => {
    shown.push(line);
    run = line.type === 'ctx' ? run + 1 : 0;
    const count = run - 2 * keep;
    if (count > 0 && lines[index + 1]?.type !== 'ctx')
      shown.splice(shown.length - run + keep, count, { type: 'collapse', ln: '', code: '', count });
  });
  return shown;
}
