// Builds what a session shows when it is opened. The agent's log has priority, because it contains thoughts, results
// and subagents that the session's record lacks. The record adds what is never logged, and every turn that is missing
// from the log.
import { createLogger } from '@/main/core/logging';
import { type LoadMessagesContext, getSessionModel, type Session } from '@/shared/types/session';
import type { TranscriptItem } from '@/shared/types/transcript';
import type { TurnError } from '@/shared/types/turnError';
import { localCwd } from '@/shared/utils/sessions';
import { compareTimestamps } from '@/shared/utils/timestamps';
import { mergeTranscripts, withoutTakenBack } from './mergeTranscripts';
import type { ParsedSession } from './parseSessionLog';
import type { SessionStore } from './sessionStore';
import { toTranscriptItems } from './transcript';
import { readCliSessionMessagesAsync } from './transcriptReaders';

const log = createLogger('sessionStore');

export interface TranscriptContext extends Omit<LoadMessagesContext, 'modelId'> {
  /** Only for a run of a scheduled task: the model that the run was created with. */
  model?: string;
  title: string;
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
    cwd: localCwd(session),
    title: session.title,
    usage: session.usage,
    turnError: currentTurnError(session.turnError, session),
    queuedMessages: session.queuedMessages,
  };
}

export const storedSnapshotResult = (session: Session): LoadedTranscript => ({
  messages: toTranscriptItems(session.messages),
  context: convToContext(session),
});

/** `sessionsRoot` replaces the folder of the agent's logs. */
export const loadNonStreamingMessages = async (session: Session, sessionsRoot?: string): Promise<LoadedTranscript> =>
  joinWithLog(session, await readLog(session, sessionsRoot));

/** Returns undefined if the session has no log on this machine. */
export async function readLog(session: Session, sessionsRoot?: string): Promise<ParsedSession | undefined> {
  const { acpSessionId } = session;
  // The log of a remote session is in its workspace.
  const cwd = localCwd(session);
  return acpSessionId && cwd ? readCliSessionMessagesAsync(cwd, acpSessionId, sessionsRoot) : undefined;
}

export function joinWithLog(session: Session, parsed?: ParsedSession): LoadedTranscript {
  if (!parsed) return storedSnapshotResult(session);
  const stored = convToContext(session);
  const promptedAt = parsed.messages.findLast((entry) => entry.role === 'user')?.timestamp ?? 0;
  // The user has continued in the agent's own interface, which doesn't update the record.
  const hasContinued = promptedAt > Date.parse(stored.turnError?.occurredAt ?? '');
  const context = {
    ...stored,
    turnError: currentTurnError(parsed.turnError, session) ?? (hasContinued ? undefined : stored.turnError),
  };
  if (parsed.messages.length === 0) return { messages: toTranscriptItems(session.messages), context };
  const ids = new Set<string>();
  const logged = toTranscriptItems(parsed.messages, parsed.toolCallDurations, parsed.backgroundSettles, ids);
  const recorded = toTranscriptItems(session.messages, undefined, undefined, ids);
  return {
    messages: mergeTranscripts(withoutTakenBack(logged, session.takenBack), recorded),
    context: {
      ...context,
      cwd: context.cwd && (parsed.cwd || context.cwd),
      title: parsed.title || context.title,
      todos: parsed.todos && [...parsed.todos],
    },
  };
}

/** A failure no longer counts once the user has sent another prompt. */
function currentTurnError(turnError: TurnError | undefined, { lastUserPromptAt }: Session): TurnError | undefined {
  const failedAt = turnError?.occurredAt;
  const sentAgain = lastUserPromptAt && failedAt && compareTimestamps(lastUserPromptAt, failedAt) > 0;
  return sentAgain ? undefined : turnError;
}

export function buildEmitContext({ context }: LoadedTranscript): LoadMessagesContext {
  const { title: _title, model, ...shown } = context;
  return { ...shown, modelId: getSessionModel(context) ?? model };
}

/** Gives the session the title that the agent chose. Runs of scheduled tasks keep their own title. */
export async function maybeSyncSessionTitle(
  { sessionStore }: { sessionStore: Pick<SessionStore, 'update'> },
  session: Session,
  title: string | undefined,
): Promise<void> {
  if (session.scheduledRun || !title || title === session.title) return;
  try {
    await sessionStore.update(session.id, { title });
    session.title = title;
  } catch (error) {
    // A full disk must not prevent the conversation from opening. The log still has the title next time.
    log.warn({ sessionId: session.id }, 'the title could not be stored', error);
  }
}
