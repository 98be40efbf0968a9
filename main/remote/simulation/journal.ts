// Writes down what the application sent to the simulated parties, one JSON record a line, beside the control file.
import fs from 'node:fs/promises';
import { asText, isRecord } from '@/shared/utils/unknownValues';

/** `kind` tells the journals of one control file apart. */
export const appendToJournal = (controlFile: string, kind: string, record: object): Promise<void> =>
  fs.appendFile(`${controlFile}.${kind}.ndjson`, `${JSON.stringify(record)}\n`, { mode: 0o600 });

let written: Promise<void> = Promise.resolve();

/** The traffic with the agent, in its order. A record that cannot be written is dropped. */
export function journalRecord(controlFile: string, record: object): void {
  written = written.then(() => appendToJournal(controlFile, 'acp', record)).catch(() => {});
}

/** Ends when all that was to be journaled so far is on the disk. */
export const flushJournal = (): Promise<void> => written;

/** A line that the application sent to the agent, which gives `newSessionId` to a new session. */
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
