// Changes to the format of session records since each session has its own file. Records that are already in the current
// format stay unchanged.
import path from 'node:path';
import { atomicWriteJson } from '@/main/core/atomicWrite';
import { LOCAL_SESSION_ENVIRONMENT, type Session } from '@/shared/types/session';
import { readStoredMessages } from '@/shared/types/storedMessages';
import { OLD_NAMES, type RawSession } from '@/shared/types/storedSession';
import { isInTerminal } from '@/shared/utils/sessions';
import { messagesLast } from '../sessionRecord';
import type { UnsentPrompts } from '../unsentPrompts';
import { fileExists, storedRecords, writeRecord } from './storedRecords';

export type MigratedPrompts = Pick<UnsentPrompts, 'keep' | 'whenWritten'>;

/** Each returns the changed record, or undefined if the record already has this format. */
const sessionFileMigrations: Record<string, (raw: RawSession, unsent: MigratedPrompts) => RawSession | undefined> = {
  'messages-last-v1': (raw) =>
    'messages' in raw && Object.keys(raw).at(-1) !== 'messages' ? messagesLast(raw) : undefined,
  'field-names-v1': renameFields,
  'environment-v1': (raw) => ('environment' in raw ? undefined : { ...raw, environment: LOCAL_SESSION_ENVIRONMENT }),
  'unsent-prompts-v1': takeUnsentPrompt,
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

/** Earlier versions stored a prompt in the record before the agent received it. */
function takeUnsentPrompt(raw: RawSession, unsent: MigratedPrompts): RawSession | undefined {
  const { isLastPromptUnsent, ...record } = raw;
  const messages = Array.isArray(raw.messages) ? raw.messages : [];
  const id = String(raw.id);
  if (isLastPromptUnsent !== true) {
    const { firstPrompt, lastUserPromptAt, acpSessionId, codeMode, scheduledRun } = raw as Partial<Session>;
    const isUnused = messages.length === 0 && !lastUserPromptAt && !acpSessionId && !scheduledRun;
    // In records without `codeMode`, the first prompt is only a description. In a terminal, the agent receives it when it
    // starts.
    if (isUnused && codeMode && !isInTerminal(raw as Session) && typeof firstPrompt === 'string')
      unsent.keep({ id, composer: id, text: firstPrompt, attachments: [] });
    return undefined;
  }
  const [prompt] = readStoredMessages(messages.slice(-1));
  if (prompt?.role !== 'user') return record;
  const { content: text, attachments = [] } = prompt;
  unsent.keep({ id, composer: id, isSubmitted: true, text, attachments });
  return { ...record, messages: messages.slice(0, -1) };
}

/**
 * Reads each file once for all migrations that haven't run yet, and returns the number of files that each of them
 * changed. If a file can't be written, all of them stop and run again at the next startup.
 */
export async function runSessionFileMigrations(
  sessionsDir: string,
  unsent: MigratedPrompts,
): Promise<Map<string, number>> {
  const changed = new Map<string, number>();
  const markerOf = (name: string) => path.join(sessionsDir, `.migrated-${name}`);
  for (const name of Object.keys(sessionFileMigrations)) {
    if (!(await fileExists(markerOf(name)))) changed.set(name, 0);
  }
  if (changed.size === 0) return changed;
  for await (const { file, raw } of storedRecords(sessionsDir)) {
    let record = raw;
    for (const [name, count] of changed) {
      const next = record && sessionFileMigrations[name]!(record, unsent);
      if (!next) continue;
      changed.set(name, count + 1);
      record = next;
    }
    if (!record || record === raw) continue;
    // A crash must not find a prompt in neither file.
    await unsent.whenWritten();
    await writeRecord(file, record);
  }
  await unsent.whenWritten();
  for (const [name, count] of changed) await atomicWriteJson(markerOf(name), { migration: name, changed: count });
  return changed;
}
