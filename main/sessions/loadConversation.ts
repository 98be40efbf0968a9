// What a session shows when it is opened. The harness's log comes first: it has thoughts, results and subagents that
// the record has not. The record gives what the log never holds, and every turn that the log does not know.
import { getSessionModel, type ModelHistoryEntry, type PermissionMode, type QueuedMessage, type Session, type SessionUsage } from '@/shared/types/session';
import type { ChatEntry, ChatMessage, LoadMessagesContext, TodoItem, TranscriptItem, UserChatMessage } from '@/shared/types/transcript';
import type { TurnError } from '@/shared/types/turnError';
import { compareTimestamps } from '@/shared/utils/timestamps';
import { thoughtId, type ParsedSession } from './parseSessionLog';
import type { SessionStore } from './sessionStore';
import { isUserTextMessage, mergeUserAttachments, toTranscriptItems } from './transcript';
import { readCliSessionMessagesAsync } from './transcriptReaders';

export interface TranscriptContext {
  permissionMode: PermissionMode;
  modelHistory: ModelHistoryEntry[];
  /** Only for a run of a scheduled task: the model that the run was created with. */
  model?: string;
  cwd?: string;
  title: string;
  usage?: SessionUsage;
  turnError?: TurnError;
  queuedMessages?: QueuedMessage[];
  todos?: TodoItem[];
}

export interface LoadedTranscript {
  messages: TranscriptItem[];
  context: TranscriptContext;
}

export function convToContext(session: Session): TranscriptContext {
  return {
    permissionMode: session.permissionMode,
    modelHistory: session.modelHistory,
    model: session.scheduledRun ? session.model : undefined,
    cwd: session.cwd,
    title: session.title,
    usage: session.usage,
    queuedMessages: session.queuedMessages,
  };
}

export const storedSnapshotResult = (session: Session): LoadedTranscript => ({
  messages: toTranscriptItems(session.messages),
  context: convToContext(session),
});

/** `sessionsRoot` replaces the folder of the harness's logs. */
export async function loadNonStreamingMessages(session: Session, sessionsRoot?: string): Promise<LoadedTranscript> {
  const { acpSessionId, cwd, environment } = session;
  // The log of a remote session lies in its workspace.
  if (!acpSessionId || !cwd || environment?.kind === 'remote') return storedSnapshotResult(session);
  const parsed = await readCliSessionMessagesAsync(cwd, acpSessionId, sessionsRoot);
  const turnError = currentTurnError(parsed, session);
  const stored = storedSnapshotResult(session);
  if (parsed.messages.length === 0) return { ...stored, context: { ...stored.context, turnError } };
  const { context } = stored;
  /** What was chosen while the harness had the session not open is only on the record. */
  const isLogNewer = (choice: 'model' | 'permissionMode') => (parsed.chosenAt[choice] ?? 0) >= (session.chosenAt?.[choice] ?? 0);
  const durations = new Map([...parsed.toolCallDurations, ...thoughtDurations(session.messages)]);
  return {
    messages: toTranscriptItems(completeFromRecord(parsed.messages, session.messages), durations, parsed.backgroundSettles),
    context: {
      ...context,
      permissionMode: (isLogNewer('permissionMode') && parsed.permissionMode) || context.permissionMode,
      modelHistory: isLogNewer('model') && parsed.modelHistory.length > 0 ? parsed.modelHistory : context.modelHistory,
      cwd: parsed.cwd || context.cwd,
      title: parsed.title || context.title,
      turnError,
      todos: parsed.todos && [...parsed.todos],
    },
  };
}

/** How long thoughts took, by their ids in a parsed log. Only the record has it: the log knows when a reply was complete. */
function* thoughtDurations(stored: readonly ChatMessage[]): Generator<[string, number]> {
  for (const message of stored) {
    if (message.role !== 'assistant') continue;
    for (const { id, name, durationMs } of message.tool_calls ?? []) {
      if (name === 'think' && durationMs !== undefined) yield [thoughtId(id, 0), durationMs];
    }
  }
}

/** A failure is over once the user has sent again. */
function currentTurnError({ turnError }: ParsedSession, { lastUserPromptAt }: Session): TurnError | undefined {
  const sentAgain = lastUserPromptAt && turnError?.occurredAt && compareTimestamps(lastUserPromptAt, turnError.occurredAt) > 0;
  return sentAgain ? undefined : turnError;
}

interface StoredTurn {
  prompt: UserChatMessage;
  replies: ChatMessage[];
}

/**
 * The log's conversation with the turns of the record that the log does not know, each in its place: a conversation
 * that could not be loaded goes on in a new log, and a crash can come before the harness has written a line. A prompt
 * that the log knows without a reply gets the stored one.
 *
 * Prompts are told apart by their times, not by their texts, which repeat and which the harness may expand: only one
 * turn runs at a time, so a prompt that the log has stands there before the next one was sent.
 */
export function completeFromRecord(logged: readonly ChatEntry[], stored: readonly ChatMessage[]): ChatEntry[] {
  const turns = splitTurns(stored);
  const prompts = logged.flatMap((entry, index) => (isUserTextMessage(entry) ? [{ entry, index, time: entry.timestamp ?? NaN }] : []));
  const missing = new Map<number, ChatMessage[]>();
  const insert = (index: number, messages: readonly ChatMessage[]) => {
    missing.set(index, [...(missing.get(index) ?? []), ...messages]);
  };
  const entries = [...logged];
  /** Old messages without a time: only their place and text can tell which prompt of the log they are. */
  const untimed: ChatMessage[] = [];
  turns.forEach(({ prompt, replies }, turn) => {
    const sentAt = prompt.timestamp;
    if (sentAt === undefined) {
      untimed.push(prompt);
      return;
    }
    const nextSentAt = turns[turn + 1]?.prompt.timestamp ?? Infinity;
    const twin = prompts.find(({ time }) => time >= sentAt && time < nextSentAt);
    if (!twin) {
      const later = logged.findIndex((entry) => 'timestamp' in entry && (entry.timestamp ?? 0) > sentAt);
      insert(later < 0 ? logged.length : later, [prompt, ...replies]);
      return;
    }
    if (prompt.attachments) entries[twin.index] = { ...twin.entry, attachments: prompt.attachments };
    if (!hasReply(logged, twin.index)) insert(twin.index + 1, replies);
  });
  return [...mergeUserAttachments(entries, untimed), undefined].flatMap((entry, index) => [
    ...(missing.get(index) ?? []),
    ...(entry ? [entry] : []),
  ]);
}

function splitTurns(stored: readonly ChatMessage[]): StoredTurn[] {
  const turns: StoredTurn[] = [];
  for (const message of stored) {
    if (isUserTextMessage(message)) turns.push({ prompt: message, replies: [] });
    else turns.at(-1)?.replies.push(message);
  }
  return turns;
}

function hasReply(logged: readonly ChatEntry[], promptIndex: number): boolean {
  for (let index = promptIndex + 1; index < logged.length; index++) {
    const { role } = logged[index]!;
    if (role === 'user') return false;
    if (role === 'assistant' || role === 'tool') return true;
  }
  return false;
}

export function buildEmitContext({ context }: LoadedTranscript): LoadMessagesContext {
  const { permissionMode, modelHistory, model, cwd, usage, turnError, queuedMessages, todos } = context;
  return {
    permissionMode,
    modelId: getSessionModel(context) ?? model,
    modelHistory,
    cwd,
    usage,
    turnError,
    queuedMessages,
    todos,
  };
}

/** Gives the session the title that the harness gave it; the runs of scheduled tasks keep their own. */
export async function maybeSyncSessionTitle(
  { sessionStore }: { sessionStore: Pick<SessionStore, 'update'> },
  session: Session,
  title: string | undefined,
): Promise<void> {
  if (session.scheduledRun || !title || title === session.title) return;
  await sessionStore.update(session.id, { title });
  session.title = title;
}
