// The installation's folder: `versions/<version>/` for each version, and the link `current` to the one that the
// launcher starts. A version's folder comes into being whole, and does not change while anything may run from it.
import { execFile } from 'node:child_process';
import { access, lstat, mkdir, readdir, realpath, rename, rm, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import semver from 'semver';
import { ARCHIVE_FOLDER, ENTRY_FILE } from './release';

const UNPACKING = '.unpacking-';

const isSame = async (one: string, other: string): Promise<boolean> =>
  (await realpath(one).catch(() => '')) === (await realpath(other).catch(() => undefined));

/** A folder for an update that is being unpacked. It shows early whether the installation can be changed at all. */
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

/** Unpacks the version from the archive that `provide` answers with, and puts it beside the others. */
export async function addVersion(
  installDir: string,
  version: string,
  provide: () => Promise<string>,
  signal: AbortSignal,
): Promise<void> {
  const place = join(installDir, 'versions', version);
  // Another instance of the same installation was faster, and may run it already.
  const isInstalled = () => isSame(place, join(installDir, 'current'));
  if (await isInstalled()) return;
  const folder = await makeWorkFolder(installDir);
  try {
    const archive = await provide();
    const member = `${ARCHIVE_FOLDER}/versions/${version}`;
    // Its files belong to whoever unpacks them.
    await promisify(execFile)('tar', ['-xozf', archive, '-C', folder, member], { signal });
    const entry = join(member, ENTRY_FILE);
    const isWhole = (await realpath(join(folder, entry)).catch(() => '')) === join(await realpath(folder), entry);
    if (!isWhole || !(await lstat(join(folder, entry))).isFile()) {
      throw new Error(`The update does not hold version ${version}.`);
    }
    signal.throwIfAborted();
    // A download takes its time.
    if (await isInstalled()) return;
    // Left by a run that did not install it.
    await rm(place, { recursive: true, force: true });
    await rename(join(folder, member), place);
    // A power failure must not find it installed, and half of it not on the disk yet.
    execFile('sync', ['-f', place], () => {});
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
}

/** Has the launcher start that version from now on. The link is replaced in one step. */
export async function linkVersion(installDir: string, version: string): Promise<void> {
  const folder = join('versions', version);
  await access(join(installDir, folder));
  const link = join(installDir, 'current.new');
  await rm(link, { force: true });
  await symlink(folder, link);
  await rename(link, join(installDir, 'current'));
}

/** Removes what killed runs left half unpacked, and the versions before the one that came before this. */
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
