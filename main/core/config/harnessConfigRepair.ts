// The agent doesn't start if its configuration files are not valid JSON. The application moves such files to a backup
// folder when it starts.
import fs from 'node:fs';
import path from 'node:path';
import { isEnoent, loggedMessage } from '../errors';
import { createLogger } from '../logging';

const log = createLogger('config');

/** Files that the agent writes while it runs. */
export const MODEL_RUNTIME_FILES = ['auth.json', 'models.json'];

export interface HarnessConfigRepair {
  /** The moved file's name and its new path. */
  file: string;
  backupPath: string;
}

export function repairInvalidHarnessConfig(
  harnessDir: string,
  cliConfigFile: string,
  now = new Date(),
): HarnessConfigRepair[] {
  const timestamp = now.toISOString().replaceAll(':', '-');
  const files = [cliConfigFile, ...MODEL_RUNTIME_FILES.map((name) => path.join(harnessDir, name))];
  return files.flatMap((file) => {
    try {
      return backupUnreadable(file, timestamp) ?? [];
    } catch (error) {
      log.warn(`Harness config preflight failed for ${file}: ${loggedMessage(error)}`);
      return [];
    }
  });
}

/** Returns undefined if the file is missing or valid JSON. The values in it are not checked. */
export function backupUnreadable(filePath: string, timestamp: string): HarnessConfigRepair | undefined {
  try {
    JSON.parse(fs.readFileSync(filePath, 'utf8'));
    return undefined;
  } catch (error) {
    if (isEnoent(error)) return undefined;
    if (!(error instanceof SyntaxError)) throw error;
  }
  const file = path.basename(filePath);
  const backupDir = path.join(path.dirname(filePath), 'backups');
  const backupPath = reserveBackupPath(backupDir, file, timestamp);
  fs.renameSync(filePath, backupPath);
  log.warn(`Moved unreadable harness config ${file} to ${backupPath}`);
  return { file, backupPath };
}

/** Creates an empty file with an unused name and returns its path. */
export function reserveBackupPath(backupDir: string, file: string, timestamp: string): string {
  // The files contain credentials.
  fs.mkdirSync(backupDir, { recursive: true, mode: 0o700 });
  for (let attempt = 0; ; attempt += 1) {
    const candidate = path.join(backupDir, `${file}.${timestamp}.invalid${attempt === 0 ? '' : `.${attempt}`}`);
    try {
      fs.closeSync(fs.openSync(candidate, 'wx', 0o600));
      return candidate;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}
