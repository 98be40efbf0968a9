// The line diff of one file: made from two texts, counted, and folded for display.

export interface DiffLine {
  type: 'add' | 'del' | 'ctx' | 'collapse';
  /** In the old text for a deleted line, else in the new one; a fold has none. */
  ln: number | '';
  code: string;
  /** How many unchanged lines a fold stands for. */
  count?: number;
}

export interface LineStats {
  additions: number;
  deletions: number;
}

export interface FileDiffModel extends LineStats {
  path: string;
  /** Of a file that was renamed or copied. */
  oldPath?: string;
  lines: DiffLine[];
  /** Changes that the text of the lines does not show, one sentence each. */
  notes?: string[];
  /** An untracked file that has no lines to count. */
  binary?: boolean;
}

/** Comparing costs the product of both lengths: a longer text counts as wholly replaced. */
export const MAX_LCS_LINES = 4000;

export function diffTextsToFileModel(path: string, oldText?: string | null, newText?: string | null): FileDiffModel {
  const oldLines = splitLines(oldText ?? '');
  const newLines = splitLines(newText ?? '');
  const isTooLong = Math.max(oldLines.length, newLines.length) > MAX_LCS_LINES;
  const lines = isTooLong ? naiveAllReplace(oldLines, newLines) : lcsDiffLines(oldLines, newLines);
  return { path, ...countFileLineStats(lines), lines };
}

/** A final line break begins no line. A carriage return stays with its line. */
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
 * By the longest common subsequence, walking back from the ends. An addition wins a tie, so a changed stretch lists its
 * deleted lines first. Cutting off a common start beforehand would choose other lines as the common ones.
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
 * Answers whether the first `i` old lines and the first `j` new lines have as much in common without new line `j`.
 *
 * That is one bit for each cell of the usual table of lengths, and one addition with carry gives a whole row of them
 * from the row above (Crochemore, Iliopoulos, Pinzon and Reid, 2001): 32 cells a step, and 2 MB for the largest table.
 */
function compareLines(oldLines: string[], newLines: string[]): (i: number, j: number) => boolean {
  const words = Math.ceil(newLines.length / 32);
  /** A row for each distinct text, with a bit at every new line that has it. The first row is of no text. */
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

export function countFileLineStats(lines: readonly DiffLine[]): LineStats {
  const count = (type: DiffLine['type']) => lines.filter((line) => line.type === type).length;
  return { additions: count('add'), deletions: count('del') };
}

/** Of every long run of unchanged lines, `keep` stay at each end, and one row stands for the rest. */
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
