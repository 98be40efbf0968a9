// Finds files by name for mentions in the composer. Each search walks the folder again, breadth first and within fixed
// limits, so that it ends quickly even in a home folder.
import type { Dirent } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { folderExists, unresponsiveDrivesIn } from '@/main/core/responsiveFolder';
import { readRegularFile } from '@/main/core/openFile';
import { markRelative } from '@/shared/utils/filePaths';
import { normalizeSearchText } from '@/shared/utils/searchText';

const MAX_DEPTH = 12;
const MAX_VISITED = 5000;
/**
 * The latest search for a name looks further, for this long. That is enough for all but the largest folders. Earlier
 * searches would only slow it down.
 */
const MAX_SEARCH_MS = 1000;
const MAX_GITIGNORE_BYTES = 1024 * 1024;
const RESULT_CAP = 30;
const MTIME_STAT_BATCH = 64;

const DEFAULT_EXCLUDES = [
  ...['.*', '*.log', '*.tmp'],
  ...['/Library/', '/AppData/', '/Applications/', '/$RECYCLE.BIN/', '/System Volume Information/', '/Windows/'],
  ...['/Program Files/', '/Program Files (x86)/', '/ProgramData/', '/lost+found/'],
  ...['Thumbs.db', 'ehthumbs.db', 'ehthumbs_vista.db', '[Dd]esktop.ini', '.DS_Store', '__MACOSX/'],
  ...['*~', 'nohup.out', '*.stackdump'],
  ...['.git', 'CVS/'],
  ...['*.pyc', '*.pyo', '__pycache__/', 'node_modules', 'out', 'dist'],
];

/** Receives a path relative to the root, with "/" as the separator. */
type ExcludeMatcher = (relativePath: string, isDirectory: boolean) => boolean;

interface Walk {
  root: string;
  /** Normalised. If empty, every file matches. */
  needle: string;
  exclude: ExcludeMatcher;
  /** False once the user has typed on. */
  isLatest(): boolean;
}

export class SearchService {
  private searches = 0;

  constructor(private readonly getDefaultCwd: () => string) {}

  /**
   * Returns paths relative to the folder. For an empty query, these are the most recently changed files. Unreadable
   * folders are skipped.
   */
  async searchFiles(query: string, cwd?: string): Promise<string[]> {
    return (await this.search(query, cwd)).map(markRelative);
  }

  private async search(query: string, cwd?: string): Promise<string[]> {
    const number = ++this.searches;
    const isLatest = () => number === this.searches;
    const root = cwd || this.getDefaultCwd();
    if (!(await folderExists(root))) return [];
    const needle = normalizeSearchText(query.trim());
    const exclude = await createExcludeMatcher([...DEFAULT_EXCLUDES, await loadGitignore(root)]);
    if (needle) return (await walkAndCollect({ root, needle, exclude, isLatest })).sort(byPath);
    // Matching thousands of files against the patterns costs more than reading the dates of the few files that they
    // exclude.
    const onlyFolders: ExcludeMatcher = (relativePath, isDirectory) => isDirectory && exclude(relativePath, true);
    const files = await walkAndCollect({ root, needle, exclude: onlyFolders, isLatest });
    return rankByModificationTime(root, files, exclude);
  }
}

const { compare } = new Intl.Collator(undefined, { numeric: true });
const folderOf = (file: string): string => file.slice(0, file.lastIndexOf('/') + 1);

/**
 * The files of a folder precede those of its subfolders: many packages have a README, and who types "readme" usually
 * means the project's.
 */
const byPath = (one: string, other: string): number => compare(folderOf(one), folderOf(other)) || compare(one, other);

const loadGitignore = (root: string): Promise<string> =>
  readRegularFile(path.join(root, '.gitignore'), MAX_GITIGNORE_BYTES).then(
    (bytes) => bytes.toString('utf8'),
    () => '',
  );

/** Each source is a single pattern or the text of a .gitignore file. */
async function createExcludeMatcher(sources: string[]): Promise<ExcludeMatcher> {
  const { default: ignore } = await import('ignore');
  // By default, the library would treat "Dist" as "dist", and throw if a name looks like a relative path.
  const rules = ignore({ ignorecase: false, allowRelativePaths: true }).add(sources.join('\n'));
  return (relativePath, isDirectory) => rules.ignores(isDirectory ? `${relativePath}/` : relativePath);
}

async function walkAndCollect({ root, needle, exclude, isLatest }: Walk): Promise<string[]> {
  const matches: string[] = [];
  const queue = [{ prefix: '', depth: 0 }];
  const unresponsive = new Set(await unresponsiveDrivesIn(root));
  const deadline = performance.now() + MAX_SEARCH_MS;
  let visited = 0;
  const isOver = () => !needle || !isLatest() || performance.now() > deadline;
  for (const { prefix, depth } of queue) {
    if ((visited >= MAX_VISITED && isOver()) || depth > MAX_DEPTH) break;
    const entries = await fs.readdir(path.join(root, prefix), { withFileTypes: true }).catch((): Dirent[] => []);
    visited += entries.length;
    for (const entry of entries) {
      const relativePath = prefix + entry.name;
      if (entry.isDirectory()) {
        if (!unresponsive.has(path.join(root, relativePath)) && !exclude(relativePath, true))
          queue.push({ prefix: `${relativePath}/`, depth: depth + 1 });
      } else if (
        entry.isFile() &&
        normalizeSearchText(relativePath).includes(needle) &&
        !exclude(relativePath, false)
      ) {
        matches.push(relativePath);
        if (needle && matches.length === RESULT_CAP) return matches;
      }
    }
  }
  return matches;
}

async function rankByModificationTime(root: string, matches: string[], exclude: ExcludeMatcher): Promise<string[]> {
  const dated = (file: string) =>
    fs.stat(`${root}/${file}`).then(
      ({ mtimeMs }) => ({ file, mtimeMs }),
      () => ({ file, mtimeMs: 0 }),
    );
  const files = [];
  for (let start = 0; start < matches.length; start += MTIME_STAT_BATCH) {
    files.push(...(await Promise.all(matches.slice(start, start + MTIME_STAT_BATCH).map(dated))));
  }
  files.sort((one, other) => other.mtimeMs - one.mtimeMs || byPath(one.file, other.file));
  const newest: string[] = [];
  for (const { file } of files) {
    if (!exclude(file, false) && newest.push(file) === RESULT_CAP) break;
  }
  return newest;
}
