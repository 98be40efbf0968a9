// Decides what a worktree shares with the user's checkout: installed packages, local settings and data, but nothing that
// is made from the project's own code. Otherwise the agent's tests could run the user's code, or the user's next build
// could contain the agent's.
import fsp from 'node:fs/promises';
import path from 'node:path';
import { inBatches } from '@/main/core/inBatches';
import { readRegularFile } from '@/main/core/openFile';

/** Tools write to folders that begin with a dot. Only these contain settings, or git's hooks. */
const TOOL_FOLDER = /(^|\/)\.(?!(bundle|husky|terraform|vexel)(\/|$))/;
const BUILD_FOLDER =
  /(^|[-_])(build|dist)([-_]|$)|\.egg-info$|^(bin|builddir|debug|obj|out|__pycache__|release|target|vendor)$/i;
/** With a rule such as "dist/*", git lists what the folder contains, instead of the folder. */
const BUILD_CONTENTS = /(^|\/)(build|dist|out|target)\/(?!(.*\/)?node_modules$)/;
/** Compiled code, and what only fits one checkout. */
const UNSHARED_FILE = /\.(a|class|DS_Store|gitmodules|o|pnp\..*|pyc|tsbuildinfo)$/;

const MAX_OPEN_FILES = 32;

export async function isShared(checkout: string, entry: string): Promise<boolean> {
  if (BUILD_CONTENTS.test(entry)) return false;
  const name = path.basename(entry);
  const source = path.join(checkout, entry);
  // For git, a link to a folder on another disk is a file.
  const stats = await fsp.stat(source).catch(() => undefined);
  if (!stats?.isDirectory()) return !UNSHARED_FILE.test(name);
  const python = await pythonFilesIn(source);
  if (python.length === 0) return !TOOL_FOLDER.test(entry) && !BUILD_FOLDER.test(name);
  // If the project itself is installed, one of the files contains its path, on a line of its own or in quotes.
  return !python.some((text) => `${text}/`.replace(/[\r\n'"]/g, '/').includes(`${checkout}/`));
}

const filesIn = async (folder: string): Promise<string[]> =>
  (await fsp.readdir(folder).catch((): string[] => [])).map((name) => path.join(folder, name));

/** Returns an empty list if the folder isn't a Python environment. */
async function pythonFilesIn(folder: string): Promise<string[]> {
  const versions = await filesIn(path.join(folder, 'lib'));
  const files = (await Promise.all(versions.map((version) => filesIn(path.join(version, 'site-packages'))))).flat();
  const read = async (file: string) => (await readRegularFile(file)).toString();
  // A package that was installed from a local folder names it in this file.
  return inBatches(MAX_OPEN_FILES, files, (file) =>
    read(file).catch(() => read(path.join(file, 'direct_url.json')).catch(() => '')),
  );
}
