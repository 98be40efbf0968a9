// Records what the application sends to the simulated services, as one JSON record per line in files next to the
// control file.
import fs from 'node:fs/promises';
import { asText, isRecord } from '@/shared/utils/unknownValues';

/** `kind` distinguishes the journals that belong to the same control file. */
export const appendToJournal = (controlFile: string, kind: string, record: object): Promise<void> =>
  fs.appendFile(`${controlFile}.${kind}.ndjson`, `${JSON.stringify(record)}\n`, { mode: 0o600 });

let written: Promise<void> = Promise.resolve();

/** Records the messages exchanged with the agent, in order. Records that can't be written are dropped. */
export function journalRecord(controlFile: string, record: object): void {
  written = written.then(() => appendToJournal(controlFile, 'acp', record)).catch(() => {});
}

/** Resolves when all previous records have been written to disk. */
export const flushJournal = (): Promise<void> => written;

/** Records a line that the application sent to the agent. `newSessionId` is the agent's id for a new session. */
export function journalRequest(controlFile: string, message: Record<string, unknown>, newSessionId: string): void {
  const { id, params } = message;
  const method = asText(message.method);
  if (method === undefined) return;
  journalRecord(controlFile, {
    method,
    id: typeof id === 'string' || typeof id === 'number' ? id : null,
    ...(isRecord(params) && { params }),
    ...(method === 'session/new' && { sessionId: newSessionId }),
  });
}
