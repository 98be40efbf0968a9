// Hides links to folders from git in a worktree. Rules such as "node_modules/" match only folders, not links, and git
// has no exclude file for a single worktree. So each worktree records its own links in its own git directory, and the
// repository's exclude file, which applies to every checkout, contains a block that combines these records.
import fsp from 'node:fs/promises';
import path from 'node:path';
import { atomicWriteFile } from '@/main/core/atomicWrite';
import { isEnoent } from '@/main/core/errors';
import { findGitDir } from '../git/askGit';
import type { IgnoredPath } from './ignoredPaths';
import { lockDirFor, withLock } from './repoLock';

const EXCLUDE_MARKER = '# vexel-tavrin: worktree ignored paths (managed)';
const MARKER_LINE = `^${EXCLUDE_MARKER.replace(/[()]/g, '\\$&')}\\r?\\n`;
const BLOCK = new RegExp(`${MARKER_LINE}([^]*?)${MARKER_LINE}`, 'm');

const LOCK_FILE_NAME = 'vexel-task-worktree-exclude.lock';
/** A rewrite takes only a moment. */
const LOCK_TIMES = { staleMs: 5000, pollMs: 20 };

/** Records the links of one worktree and makes git ignore them. */
export async function writeManagedExclude(
  repoPath: string,
  worktreePath: string,
  links: readonly IgnoredPath[],
): Promise<void> {
  const git = await findGitDir(worktreePath);
  if (!git?.isTop || links.length === 0) return;
  const file = path.join(git.gitDir, 'info/exclude');
  // Earlier links still exist, even if the user's checkout no longer contains or ignores their targets.
  const patterns = new Set([...blockLines(await readBytes(file)), ...links.map(({ entry }) => excludePattern(entry))]);
  await rewriteBlock(file, [...patterns]);
  await updateSharedExclude(repoPath, links);
}

/**
 * Rewrites the repository's block from the worktrees that still exist. The block also applies to branches that don't
 * ignore these names, and the user may have folders with these names there. A second pattern for each such name makes
 * git ignore only links, not folders.
 */
export async function updateSharedExclude(repoPath: string, newLinks: readonly IgnoredPath[] = []): Promise<void> {
  const commonDir = await lockDirFor(repoPath);
  await withLock(path.join(commonDir, LOCK_FILE_NAME), LOCK_TIMES, async () => {
    const file = path.join(commonDir, 'info/exclude');
    const exceptFolder = (pattern: string) => `!${pattern}/`;
    const folders = newLinks.filter(({ isBranchFolder }) => isBranchFolder);
    const exceptions = new Set([
      ...blockLines(await readBytes(file)),
      ...folders.map(({ entry }) => exceptFolder(excludePattern(entry))),
    ]);
    const patterns = new Set((await worktreeNotes(path.join(commonDir, 'worktrees'))).flat());
    const lines = Array.from(patterns, (pattern) => [pattern, exceptFolder(pattern)]).flat();
    await rewriteBlock(
      file,
      lines.filter((line) => patterns.has(line) || exceptions.has(line)),
    );
  });
}

async function worktreeNotes(worktreesDir: string): Promise<string[][]> {
  const names = await fsp.readdir(worktreesDir).catch((): string[] => []);
  return Promise.all(
    names.map(async (name) => {
      const gitDir = path.join(worktreesDir, name);
      try {
        const dotGit = path.resolve(gitDir, (await fsp.readFile(path.join(gitDir, 'gitdir'), 'utf8')).trimEnd());
        await fsp.access(dotGit);
        const patterns = blockLines(await readBytes(path.join(gitDir, 'info/exclude')));
        // Earlier versions also recorded files, which hid files with the same name in the user's checkout.
        const isFile = await Promise.all(patterns.map((pattern) => leadsToFile(path.dirname(dotGit), pattern)));
        return patterns.filter((_pattern, index) => !isFile[index]);
      } catch {
        return [];
      }
    }),
  );
}

function leadsToFile(worktreePath: string, pattern: string): Promise<boolean> {
  const entry = Buffer.from(pattern.replace(/\\(.)/g, '$1'), 'latin1').toString();
  return fsp.stat(path.join(worktreePath, entry)).then(
    (stats) => stats.isFile(),
    () => false,
  );
}

/** Matches the path from the top of a checkout, for links as well as folders. */
function excludePattern(entry: string): string {
  const pattern = `/${entry}`
    .replace(/[\\*?[]/g, '\\$&')
    .replace(/ $/, '\\ ')
    // A pattern can't contain a line break.
    .replace(/[\r\n]/g, '?');
  return Buffer.from(pattern).toString('latin1');
}

const blockLines = (text: string): string[] => BLOCK.exec(text)?.[1]?.split(/\r?\n/).filter(Boolean) ?? [];

/** Restores the text as it was before the block was added, byte for byte. */
function stripManagedBlock(text: string): string {
  const block = BLOCK.exec(text);
  if (!block) return text;
  const before = text.slice(0, block.index).replace(/\n$/, '');
  const after = text.slice(block.index + block[0].length);
  return before + (after && /[^\n]$/.test(before) ? '\n' : '') + after;
}

async function rewriteBlock(file: string, lines: string[]): Promise<void> {
  const text = await readBytes(file);
  const kept = stripManagedBlock(text);
  const block = lines.length > 0 ? [EXCLUDE_MARKER, ...lines, EXCLUDE_MARKER, ''].join('\n') : '';
  const next = kept && block ? `${kept}\n${block}` : kept + block;
  if (next === text) return;
  if (next === '') return fsp.rm(file);
  await fsp.mkdir(path.dirname(file), { recursive: true });
  // `appendFile` creates a missing file with the permissions that are usual in a repository.
  await fsp.appendFile(file, '');
  await atomicWriteFile(file, Buffer.from(next, 'latin1'));
}

/** Reads one character per byte, because the user's lines may be in any encoding. */
async function readBytes(file: string): Promise<string> {
  return fsp.readFile(file, 'latin1').catch((error) => {
    if (isEnoent(error)) return '';
    throw error;
  });
}
