// Changes of the record's form since sessions have a file each. A record in its current form is left as it is.
import path from 'node:path';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { LOCAL_SESSION_ENVIRONMENT } from '@/shared/types/session';
import { OLD_NAMES, type RawSession } from '@/shared/types/storedSession';
import { messagesLast } from '../sessionRecord';
import { fileExists, storedRecords, writeRecord } from './storedRecords';

/** Each gives the changed record, or nothing for one that has this form already. */
const sessionFileMigrations: Record<string, (raw: RawSession) => RawSession | undefined> = {
  'messages-last-v1': (raw) =>
    'messages' in raw && Object.keys(raw).at(-1) !== 'messages' ? messagesLast(raw) : undefined,
  'field-names-v1': renameFields,
  'environment-v1': (raw) => ('environment' in raw ? undefined : { ...raw, environment: LOCAL_SESSION_ENVIRONMENT }),
};

function renameFields(raw: RawSession): RawSession | undefined {
  const renamed = Object.entries(OLD_NAMES).filter(([old, current]) => old in raw && !raw[current]);
  if (renamed.length === 0) return undefined;
  const record = { ...raw };
  for (const [old, current] of renamed) {
    record[current] = record[old];
    delete record[old];
  }
  return record;
}

/**
 * One reading serves all migrations that have not run yet. Gives the number of files that each of them changed; one
 * that cannot be written ends them all, and they run again at the next start.
 */
export async function runSessionFileMigrations(sessionsDir: string): Promise<Map<string, number>> {
  const changed = new Map<string, number>();
  const markerOf = (name: string) => path.join(sessionsDir, `.migrated-${name}`);
  for (const name of Object.keys(sessionFileMigrations)) {
    if (!(await fileExists(markerOf(name)))) changed.set(name, 0);
  }
  if (changed.size === 0) return changed;
  for await (const { file, raw } of storedRecords(sessionsDir)) {
    let record = raw;
    for (const [name, count] of changed) {
      const next = record && sessionFileMigrations[name]!(record);
      if (!next) continue;
      changed.set(name, count + 1);
      record = next;
    }
    if (record && record !== raw) await writeRecord(file, record);
  }
  for (const [name, count] of changed) await atomicWriteJson(markerOf(name), { migration: name, changed: count });
  return changed;
}
