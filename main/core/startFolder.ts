// Moves the application out of the folder from which it was started. That folder may be deleted, or be on a network
// drive that stops responding. New processes could then not start, or would block the application.
import os from 'node:os';
import path from 'node:path';
import { configuredProgram } from './config/harnessSearch';

/** Variables in which the user may name a folder or a file, relative to the start folder. */
const PATH_VARIABLE = /^VEXEL_.*_(?:DIR|PATH)$/;

/** Makes the home folder the working directory. Call this before reading any of these variables. */
export function leaveStartFolder(): void {
  const { env } = process;
  for (const [name, value] of Object.entries(env)) {
    if (!value || !PATH_VARIABLE.test(name)) continue;
    // A program may also be only a name to search for.
    const named = name.endsWith('_DIR') ? value : configuredProgram(value);
    if (named) env[name] = path.resolve(named);
  }
  try {
    process.chdir(os.homedir());
  } catch {
    // Some accounts have no home folder.
    process.chdir(path.parse(process.execPath).root);
  }
  // Shells and git access the folders in these variables when they start.
  delete env.PWD;
  delete env.OLDPWD;
}
