// Reads git's diff into line diffs. The parser is a library that the start has no need of: load this file with `import()`.
import { parsePatch, type StructuredPatch, type StructuredPatchHunk } from 'diff';
import { GIT_OUTPUT_CUT_MARK } from '@/shared/types/git';
import { countFileLineStats, type DiffLine, type FileDiffModel } from './lineDiff';

/**
 * One model for each file that the text names. A last hunk that is cut short is left out; anything else that is no
 * diff throws.
 */
export function parseUnifiedDiff(raw: string | null | undefined): FileDiffModel[] {
  if (!raw?.trim()) return [];
  // Git's remarks between files, such as "* Unmerged path", can come out as a file with neither name nor lines.
  return parsePatch(withoutCutEnd(raw))
    .map(toFileModel)
    .filter(({ path, lines }) => path !== '' || lines.length > 0);
}

function toFileModel({ oldFileName, newFileName, hunks }: StructuredPatch): FileDiffModel {
  const oldPath = repositoryPath(oldFileName, 'a/');
  const path = repositoryPath(newFileName, 'b/') ?? oldPath ?? '';
  const lines = hunks.flatMap(hunkRows);
  return { path, ...(oldPath && oldPath !== path && { oldPath }), ...countFileLineStats(lines), lines };
}

const isDevNull = (path: string): boolean => path === '/dev/null';

function repositoryPath(name: string | undefined, prefix: string): string | undefined {
  if (!name || isDevNull(name)) return undefined;
  return name.startsWith(prefix) ? name.slice(prefix.length) : name;
}

function hunkRows({ oldStart, newStart, lines }: StructuredPatchHunk): DiffLine[] {
  let oldLine = oldStart;
  let newLine = newStart;
  return lines
    .filter((line) => !line.startsWith('\\'))
    .map((line): DiffLine => {
      const code = line.slice(1);
      if (line.startsWith('+')) return { type: 'add', ln: newLine++, code };
      if (line.startsWith('-')) return { type: 'del', ln: oldLine++, code };
      oldLine++;
      return { type: 'ctx', ln: newLine++, code };
    });
}

// ---- Output that was cut at a limit

const HUNK_HEADER = /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/;

function withoutCutEnd(raw: string): string {
  const isMarked = raw.endsWith(GIT_OUTPUT_CUT_MARK);
  const lines = (isMarked ? raw.slice(0, -GIT_OUTPUT_CUT_MARK.length) : raw).split('\n');
  if (isMarked || lines.at(-1) === '') lines.pop();

  const file = lines.findLastIndex((line) => line.startsWith('diff --git '));
  const hunk = lines.findLastIndex((line) => line.startsWith('@@ '));
  if (hunk > file && !isWholeHunk(lines.slice(hunk))) lines.length = hunk;
  // A file that is cut inside its header may have only half of its names.
  else if (isMarked && file > hunk) lines.length = file;
  return lines.join('\n');
}

function isWholeHunk([header = '', ...body]: string[]): boolean {
  const sizes = HUNK_HEADER.exec(header);
  if (!sizes) return false;
  const linesWithout = (sign: string) => body.filter((line) => line[0] !== sign && line[0] !== '\\').length;
  return linesWithout('+') >= Number(sizes[1] ?? 1) && linesWithout('-') >= Number(sizes[2] ?? 1);
}
