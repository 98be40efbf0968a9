// Parses git's diff into line diffs. Load this file with `import()`, because startup doesn't need the parser's library.
import { parsePatch, type StructuredPatch, type StructuredPatchHunk } from 'diff';
import { GIT_OUTPUT_CUT_MARK, REPLACEMENT_CHARACTER } from '@/shared/types/git';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { countFileLineStats, type DiffLine, type FileDiffModel } from './lineDiff';

/**
 * Returns one model for each file in the text. If the last hunk is incomplete, it is left out. Throws if the text isn't
 * a diff.
 */
export function parseUnifiedDiff(raw: string | null | undefined): FileDiffModel[] {
  if (!raw?.trim()) return [];
  const files: FileDiffModel[] = [];
  for (const file of parsePatch(quoteBlankEnds(withoutCutEnd(raw))).map(toFileModel)) {
    const last = files.at(-1);
    // If a file was replaced by a link or a link by a file, git reports a deleted and an added file.
    if (last && last.path === file.path)
      files[files.length - 1] = {
        ...last,
        ...file,
        deletions: last.deletions,
        lines: [...last.lines, ...file.lines],
        notes: [],
      };
    // Git's remarks between files, such as "* Unmerged path", may be parsed as a file with neither a name nor lines.
    else if (file.path !== '' || file.lines.length > 0) files.push(file);
  }
  const last = files.at(-1);
  if (last && raw.endsWith(GIT_OUTPUT_CUT_MARK)) last.isIncomplete = true;
  return files;
}

/** Git adds a tab to a name that ends with spaces. The parser removes both, unless the name is in quotes. */
const quoteBlankEnds = (raw: string): string =>
  raw.replace(/^index .*\n--- .*\n\+\+\+ .*$/gm, (header) => header.replace(/ (\S.* )\t$/gm, ' "$1"'));

function toFileModel(patch: StructuredPatch): FileDiffModel {
  const oldPath = repositoryPath(patch.oldFileName, 'a/');
  const path = repositoryPath(patch.newFileName, 'b/') ?? oldPath ?? '';
  const lines = patch.hunks.flatMap(hunkRows);
  const notes = [...headerNotes(patch, oldPath), ...invisibleChanges(lines)];
  return {
    path,
    ...(oldPath && oldPath !== path && { oldPath }),
    ...countFileLineStats(lines),
    lines,
    ...(notes.length > 0 && { notes }),
    ...(patch.isBinary && { isIncomplete: true }),
  };
}

function headerNotes({ isRename, isCopy, isDelete, hunks, oldMode, newMode }: StructuredPatch, oldPath = ''): string[] {
  const notes: string[] = [];
  // Binary and empty files have no deleted lines that would say this.
  if (isDelete && hunks.length === 0) notes.push('Deleted');
  if (isRename || isCopy) notes.push(`${isRename ? 'Renamed' : 'Copied'} from ${showInvisibleCharacters(oldPath)}`);
  if (oldMode && newMode) notes.push(`File mode changed from ${oldMode} to ${newMode}`);
  return notes;
}

/** Whether `undecoded` contains a line that isn't valid UTF-8, and `decoded` contains the same line as valid UTF-8. */
function isDecoded(undecoded: string[], decoded: string[]): boolean {
  const spoiled = undecoded.filter((code) => code.includes(REPLACEMENT_CHARACTER));
  if (spoiled.length === 0) return false;
  const others = decoded.filter((code) => !code.includes(REPLACEMENT_CHARACTER));
  const readable = new Set(others.map((code) => code.replace(/[\u0080-\uFFFF]/g, REPLACEMENT_CHARACTER)));
  return spoiled.some((code) => readable.has(code));
}

const BYTE_ORDER_MARK = '\uFEFF';

/** Describes changes to characters that the editor doesn't show. */
function invisibleChanges(lines: readonly DiffLine[]): string[] {
  const notes: string[] = [];
  const texts = (type: DiffLine['type']) => lines.filter((line) => line.type === type).map(({ code }) => code);
  const [removed, added] = [texts('del'), texts('add')];
  /** Whether a line in `some` is the same as a line in `others`, except for a carriage return at its end. */
  const haveReturns = (some: string[], others: string[]) => {
    const ended = some.filter((code) => code.endsWith('\r'));
    const known = new Set(ended.length > 0 ? others : []);
    return ended.some((code) => known.has(code.slice(0, -1)));
  };
  if (haveReturns(added, removed)) notes.push('Line endings changed from LF to CRLF');
  if (haveReturns(removed, added)) notes.push('Line endings changed from CRLF to LF');
  if (isDecoded(removed, added)) notes.push('Encoding changed to UTF-8');
  if (isDecoded(added, removed)) notes.push('Encoding changed from UTF-8');
  const hadMark = removed[0]?.startsWith(BYTE_ORDER_MARK);
  const hasMark = added[0]?.startsWith(BYTE_ORDER_MARK);
  if (hadMark && !hasMark && added.length > 0) notes.push('Byte order mark removed');
  if (hasMark && !hadMark && removed.length > 0) notes.push('Byte order mark added');
  return notes;
}

const isDevNull = (path: string): boolean => path === '/dev/null';

function repositoryPath(name: string | undefined, prefix: string): string | undefined {
  if (!name || isDevNull(name)) return undefined;
  return name.startsWith(prefix) ? name.slice(prefix.length) : name;
}

function hunkRows({ oldStart, newStart, lines }: StructuredPatchHunk): DiffLine[] {
  let oldLine = oldStart;
  let newLine = newStart;
  return lines.flatMap((line, index): DiffLine[] => {
    // "\ No newline at end of file" describes the line before it.
    if (line.startsWith('\\')) return [];
    const text = { code: line.slice(1), ...(lines[index + 1]?.startsWith('\\') && { isUnended: true as const }) };
    if (line.startsWith('+')) return [{ type: 'add', ln: newLine++, ...text }];
    if (line.startsWith('-')) return [{ type: 'del', ln: oldLine++, ...text }];
    oldLine++;
    return [{ type: 'ctx', ln: newLine++, ...text }];
  });
}

// ---- Output that was truncated at a limit

const HUNK_HEADER = /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/;

function withoutCutEnd(raw: string): string {
  const isMarked = raw.endsWith(GIT_OUTPUT_CUT_MARK);
  const lines = (isMarked ? raw.slice(0, -GIT_OUTPUT_CUT_MARK.length) : raw).split('\n');
  if (isMarked || lines.at(-1) === '') lines.pop();

  const file = lines.findLastIndex((line) => line.startsWith('diff --git '));
  const hunk = lines.findLastIndex((line) => line.startsWith('@@ '));
  if (hunk > file && !isWholeHunk(lines.slice(hunk))) lines.length = hunk;
  // If the output ends inside a file's header, the file's names may be incomplete.
  else if (isMarked && file > hunk) lines.length = file;
  return lines.join('\n');
}

function isWholeHunk([header = '', ...body]: string[]): boolean {
  const sizes = HUNK_HEADER.exec(header);
  if (!sizes) return false;
  const linesWithout = (sign: string) => body.filter((line) => line[0] !== sign && line[0] !== '\\').length;
  return linesWithout('+') >= Number(sizes[1] ?? 1) && linesWithout('-') >= Number(sizes[2] ?? 1);
}
