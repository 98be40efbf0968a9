// The harness does not start with configuration files that are no JSON. They are moved aside before it is launched.
import fs from 'node:fs';
import path from 'node:path';
import { isEnoent, loggedMessage } from '../errors';
import { createLogger } from '../logging';

const log = createLogger('config');

/** Files that the harness writes while it runs. */
export const MODEL_RUNTIME_FILES = ['auth.json', 'models.json'];

export interface HarnessConfigRepair {
  /** The moved file's name, and where it lies now. */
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

/** Nothing for a file that is missing or valid; its content is the harness's affair. */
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

/** Creates an empty file under a name that nobody has taken. */
export function reserveBackupPath(backupDir: string, file: string, timestamp: string): string {
  // The files hold credentials.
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
