// Manages the folder of the installation: `versions/<version>/` for each version, and the link `current`, which points
// to the version that the launcher starts. The folder of a version appears only when it is complete, and never changes
// while anything may be running from it.
import { execFile } from 'node:child_process';
import { access, lstat, mkdir, readdir, realpath, rename, rm, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import semver from 'semver';
import { ARCHIVE_FOLDER, ENTRY_FILE } from './release';

const UNPACKING = '.unpacking-';

const run = promisify(execFile);

const isSame = async (one: string, other: string): Promise<boolean> =>
  (await realpath(one).catch(() => '')) === (await realpath(other).catch(() => undefined));

/** Creates a folder for unpacking an update. This also shows early whether the installation can be changed at all. */
async function makeWorkFolder(installDir: string): Promise<string> {
  const folder = join(installDir, `${UNPACKING}${process.pid}`);
  try {
    await rm(folder, { recursive: true, force: true });
    await mkdir(folder);
    return folder;
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    if (!['EROFS', 'EACCES', 'EPERM'].includes(code)) throw error;
    throw new Error(`The application is on a read-only volume: ${installDir} cannot be written to (${code}).`);
  }
}

/**
 * Unpacks a version and adds it to the installation. `provide` downloads the archive if necessary, and returns its
 * path.
 */
export async function addVersion(
  installDir: string,
  version: string,
  provide: () => Promise<string>,
  signal: AbortSignal,
): Promise<void> {
  const place = join(installDir, 'versions', version);
  // Another instance of this installation may have been faster, and may already be running the version.
  const isInstalled = () => isSame(place, join(installDir, 'current'));
  if (await isInstalled()) return;
  const folder = await makeWorkFolder(installDir);
  try {
    const archive = await provide();
    const member = `${ARCHIVE_FOLDER}/versions/${version}`;
    // The files must belong to the current user, not to the owner stored in the archive.
    // Its messages must be in English, because they are used to find out why an update failed.
    await run('tar', ['-xozf', archive, '-C', folder, member], { signal, env: { ...process.env, LC_ALL: 'C' } });
    const entry = join(member, ENTRY_FILE);
    const isWhole = (await realpath(join(folder, entry)).catch(() => '')) === join(await realpath(folder), entry);
    if (!isWhole || !(await lstat(join(folder, entry))).isFile()) {
      throw new Error(`The update doesn't contain version ${version}.`);
    }
    // Wait until the files are on the disk. Otherwise, they could be empty after a power failure.
    await run('sync', ['-f', folder], { signal });
    // Check again, because another instance may have installed it during the download.
    if (await isInstalled()) return;
    // An earlier run may have unpacked this version without installing it.
    await rm(place, { recursive: true, force: true });
    await rename(join(folder, member), place);
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Makes the launcher start this version from now on. The link is replaced atomically. */
export async function linkVersion(installDir: string, version: string): Promise<void> {
  const folder = join('versions', version);
  await access(join(installDir, folder));
  const link = join(installDir, 'current.new');
  await rm(link, { force: true });
  await symlink(folder, link);
  await rename(link, join(installDir, 'current'));
}

/** Removes incomplete folders of killed runs, and all older versions except the previous one. */
export async function removeLeftovers(installDir: string, version: string): Promise<void> {
  const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });
  for (const name of await readdir(installDir)) {
    if (name.startsWith(UNPACKING) && !isRunning(Number(name.slice(UNPACKING.length)))) {
      await remove(join(installDir, name));
    }
  }
  const older = (await readdir(join(installDir, 'versions'))).filter(
    (name) => semver.valid(name) && semver.lt(name, version),
  );
  for (const name of older.sort(semver.rcompare).slice(1)) {
    const folder = join(installDir, 'versions', name);
    if (!(await isSame(folder, join(installDir, 'current')))) await remove(folder);
  }
}

function isRunning(pid: number): boolean {
  if (pid === process.pid) return true;
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}
