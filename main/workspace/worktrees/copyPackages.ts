// Gives a worktree its own `node_modules`. Through a link to the user's, the agent's tests would run the project's packages
// in the user's checkout, and `npm ci` would delete what the user has installed.
import { execFile } from 'node:child_process';
import fsp from 'node:fs/promises';
import path from 'node:path';
import { promisify } from 'node:util';
import { removeFolder } from '@/main/core/removeFolder';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';

const run = promisify(execFile);

/** Other folders with a dot are caches of tools. They describe the code of one checkout. */
const CACHE = /^\.(?!(bin|bun|deno|pnpm|prisma|store)$)/;

/**
 * The files in the copy are hard links, so they need hardly any time or space. Returns false where such links aren't
 * possible, for example on another disk. A folder that exists already stays as it is.
 */
export async function copyPackages(checkout: string, source: string, copy: string): Promise<boolean> {
  const stats = await fsp.lstat(copy).catch(() => undefined);
  if (stats) return stats.isDirectory();
  const unfinished = `${copy}.vexel-unfinished`;
  try {
    await removeFolder(unfinished);
    await fsp.mkdir(unfinished, { recursive: true });
    const folders = (await fsp.readdir(source))
      .filter((name) => !CACHE.test(name))
      .map((name) => path.join(source, name));
    if (folders.length > 0) await run('cp', ['-al', ...folders, unfinished]);
    await separate(checkout, source, unfinished);
    await fsp.rename(unfinished, copy);
    return true;
  } catch {
    await removeFolder(unfinished);
    return false;
  }
}

async function separate(checkout: string, source: string, copy: string): Promise<void> {
  for (const entry of await fsp.readdir(source, { withFileTypes: true })) {
    const [from, to] = [path.join(source, entry.name), path.join(copy, entry.name)];
    if (entry.isFile()) {
      // Package managers replace the files of packages, but change their own records, which are here.
      await fsp.rm(to, { force: true });
      await fsp.copyFile(from, to);
    } else if (entry.isSymbolicLink()) {
      // A relative link to the project's own code leads to the worktree's. One to another project would lead nowhere.
      const target = path.resolve(source, await fsp.readlink(from));
      if (workspaceRelativePath(checkout, target) !== null) continue;
      await fsp.rm(to, { force: true });
      await fsp.symlink(target, to);
    } else if (entry.name.startsWith('@')) {
      await separate(checkout, from, to);
    }
  }
}
