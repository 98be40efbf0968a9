// Looks at a folder that the user chose. One on a network disk may never answer, and whatever asks for it then hangs. So
// a process of its own looks, which is killed when it takes too long.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { stat } from 'node:fs/promises';
import { endWithApplication } from './processGroup';
import { withDeadline } from './withDeadline';

/** Enough for a disk that has to spin up or to be mounted first. */
const LOOK_TIMEOUT_MS = 20_000;

const [NO_PROGRAM, NO_FOLDER] = [1, 2];
const LOOK_SCRIPT = `cd -- "$0" || exit ${NO_FOLDER}
for file do [ -f "$file" ] && [ -x "$file" ] && exit; done
exit ${NO_PROGRAM}`;

export interface FolderLook {
  exists: boolean;
  /** At least one of the files can be run. Windows has rules of its own for that, so it is not checked there. */
  hasProgram: boolean;
}

/** Fails when the folder does not answer. The files are absolute, or relative to it. */
export async function lookAtFolder(folder: string, files: string[] = []): Promise<FolderLook> {
  if (process.platform === 'win32') {
    const exists = (await stat(folder).catch(() => undefined))?.isDirectory() ?? false;
    return { exists, hasProgram: true };
  }
  const look = spawn('/bin/sh', ['-c', LOOK_SCRIPT, folder, ...files], { stdio: 'ignore' });
  endWithApplication(look);
  const late = `The folder "${folder}" does not answer. Check the connection to its disk or server, then try again.`;
  try {
    const [code] = (await withDeadline(LOOK_TIMEOUT_MS, once(look, 'exit'), late)) as [number | null];
    return { exists: code !== NO_FOLDER, hasProgram: code === 0 };
  } finally {
    look.kill('SIGKILL');
  }
}
