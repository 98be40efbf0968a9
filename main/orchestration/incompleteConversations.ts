// Completes the conversations on the page that lack something, because the agent streamed it while no page could show
// it, or while there was no connection to the session's workspace. The agent's log in the workspace shows what has
// happened in the meantime.
import type { MainEventOf } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import { buildEmitContext, joinWithLog, type LoadedTranscript } from '@/main/sessions/loadConversation';
import { lacksLastPrompt } from '@/main/sessions/mergeTranscripts';
import type { ParsedSession } from '@/main/sessions/parseSessionLog';
import { makeRemoteSessionTranscriptReader, type RemoteExec } from '@/main/sessions/remoteTranscript';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { settleOf, toTranscriptItems } from '@/main/sessions/transcript';
import { isRemoteSession, type Session } from '@/shared/types/session';
import type { UnsentPrompt } from '@/shared/types/unsentPrompt';
import type { TabServices } from './sessionLists';
import type { SessionStatusPolicy } from './sessionStatusPolicy';

const log = createLogger('incompleteConversations');

const RETRY_DELAY_MS = 30_000;

/** What this needs from the service that runs the turns. */
export interface ConnectableTurns {
  isStreaming(sessionId: string): boolean;
  /** Also true for a send that has not reached the agent yet. */
  isBusy(sessionId: string): boolean;
  /**
   * Connects a remote session to its agent, unless it already is. A suspended workspace is only resumed if
   * `isRequested` is true. Returns whether it failed for a reason that may disappear by itself.
   */
  connect(session: Session, isRequested: boolean): Promise<boolean>;
}

export interface IncompleteConversationsDeps extends Pick<TabServices, 'emit' | 'sessionManager'> {
  sessionStore: Pick<SessionStore, 'get' | 'notePromptReturned'>;
  messageSender: ConnectableTurns;
  sessionStatusPolicy: Pick<SessionStatusPolicy, 'backgroundTaskUpdated' | 'backgroundWork'>;
  /** Called when the agent has finished the session's compaction but could not report it. */
  endCompaction(sessionId: string): void;
  remoteShell: RemoteExec;
}

/** What this needs from the service that shows the conversations. */
export interface ConversationView {
  /** Runs the task after all earlier ones have finished or failed. */
  enqueue(task: () => Promise<void>): Promise<void>;
  /** Reads a conversation without the log in its workspace. */
  readConversation(session: Session): Promise<MainEventOf<'loadMessages'>>;
  show(conversation: MainEventOf<'loadMessages'>): void;
  /** Returns a prompt that never reached the agent to its composer. */
  returnPrompt(prompt: UnsentPrompt): void;
}

interface RemoteLog {
  /** Null if the log can't be read. */
  parsed: ParsedSession | null;
  /** False if a turn has ended or another read has begun in the meantime. The log may then lack the last turn. */
  isLatest: boolean;
}

export class IncompleteConversations {
  /** A session stays here until its complete conversation has been shown. */
  private readonly sessionIds = new Set<string>();
  /** For each session whose remote log is being read, the latest read. */
  private readonly logReads = new Map<string, symbol>();
  /** For each session that could not be connected, the next attempt. */
  private readonly retries = new Map<string, NodeJS.Timeout>();

  constructor(
    private readonly deps: IncompleteConversationsDeps,
    private readonly view: ConversationView,
  ) {}

  /** Call this if the page has missed a part of the running turn. The conversation is completed after the turn. */
  add(sessionId: string): void {
    this.sessionIds.add(sessionId);
  }

  clear(): void {
    this.sessionIds.clear();
  }

  /**
   * Call this when a turn has ended or could not begin. If the conversation is incomplete, it is loaded again, unless
   * the next turn has already begun.
   */
  turnEnded(sessionId: string): void {
    // A log that is being read now may lack the end of the turn.
    this.logReads.delete(sessionId);
    if (!this.sessionIds.has(sessionId)) return;
    const reload = async () => {
      const session = await this.deps.sessionStore.get(sessionId);
      if (!session || !this.sessionIds.has(sessionId)) return;
      const conversation = await this.view.readConversation(session);
      // The log of a remote session is read when the user opens the session again.
      if (this.deps.messageSender.isBusy(sessionId) || (isRemoteSession(session) && !this.canShowLog(session))) return;
      this.view.show(conversation);
      if (isRemoteSession(session)) this.readAndShowLog(session).catch(warnAbout(sessionId));
      // The page ignores this if it has already begun the next queued prompt. Then load it again after that turn.
      else if (!session.queuedMessages?.length) this.sessionIds.delete(sessionId);
    };
    this.view.enqueue(reload).catch(warnAbout(sessionId));
  }

  // ---- Remote sessions. Reading a log can take minutes, so neither the user nor the next switch may wait for it.

  /**
   * Connects a remote session that is on the screen, and shows its log. Its agent may still be working on a prompt from
   * before the application's last exit, and wait for a permission. If the network is down, this is repeated as long as
   * the session stays on the screen.
   */
  async connect(session: Session, isRequested: boolean): Promise<void> {
    const { id } = session;
    const { messageSender } = this.deps;
    clearTimeout(this.retries.get(id));
    const mayRetry = await messageSender.connect(session, isRequested).catch((error: unknown) => {
      log.warn({ sessionId: id }, 'could not connect the remote session', error);
      return false;
    });
    if (mayRetry) this.retries.set(id, setTimeout(() => void this.retry(id), RETRY_DELAY_MS).unref());
    this.add(id);
    // A new connection may already have begun to read the log.
    if (!messageSender.isBusy(id) && !this.logReads.has(id)) await this.readAndShowLog(session).catch(warnAbout(id));
  }

  private async retry(sessionId: string): Promise<void> {
    const session = await this.deps.sessionStore.get(sessionId);
    if (session && this.canShowLog(session)) await this.connect(session, false);
  }

  /** Call this for each new connection. The log contains what the agent has done in the meantime. */
  connected(sessionId: string): void {
    // Otherwise, the retry would read the whole log again.
    clearTimeout(this.retries.get(sessionId));
    this.catchUp(sessionId).catch(warnAbout(sessionId));
  }

  private async catchUp(sessionId: string): Promise<void> {
    const { messageSender, sessionStatusPolicy, sessionStore, endCompaction } = this.deps;
    const { toolCallIds, isCompacting } = sessionStatusPolicy.backgroundWork(sessionId);
    const hasBackgroundWork = isCompacting || toolCallIds.length > 0;
    this.add(sessionId);
    if (messageSender.isStreaming(sessionId) && !hasBackgroundWork) return;
    const session = await sessionStore.get(sessionId);
    if (!session) return;
    const isAnswered = session.messages.at(-1)?.role !== 'user';
    if (isAnswered && !hasBackgroundWork && !this.canShowLog(session)) return;

    const remoteLog = await this.readLog(session);
    const { parsed } = remoteLog;
    if (parsed) this.endBackgroundTasks(sessionId, parsed);
    // The application may have exited before the agent received the prompt.
    if (parsed && !isAnswered && !messageSender.isBusy(sessionId)) await this.returnLostPrompt(session, parsed);
    await this.showLog(session, remoteLog);
    // This must come last, because the page then immediately sends the next queued prompt.
    if (parsed && isCompacting && wasCompactedLast(parsed)) endCompaction(sessionId);
  }

  /** Reports the background tasks that have ended while the connection was down. */
  private endBackgroundTasks(sessionId: string, parsed: ParsedSession): void {
    const { emit, sessionStatusPolicy } = this.deps;
    for (const toolCallId of sessionStatusPolicy.backgroundWork(sessionId).toolCallIds) {
      const settle = settleOf(parsed, toolCallId);
      if (!settle) continue;
      const status = settle.isError ? 'failed' : 'completed';
      emit({ type: 'toolCallUpdate', sessionId, toolCallId, status, restored: true });
      void sessionStatusPolicy.backgroundTaskUpdated(sessionId, toolCallId, status);
    }
  }

  /** Returns the last prompt to its composer if it never reached the agent. */
  private async returnLostPrompt({ id, messages }: Session, parsed: ParsedSession): Promise<void> {
    const prompt = messages.at(-1);
    if (prompt?.role !== 'user' || !prompt.messageId) return;
    if (!lacksLastPrompt(toTranscriptItems(parsed.messages), toTranscriptItems(messages))) return;
    const { messageId, content: text, attachments = [] } = prompt;
    this.view.returnPrompt({ id: messageId, composer: id, text, attachments });
    await this.deps.sessionStore.notePromptReturned(id, messageId);
  }

  private async readAndShowLog(session: Session): Promise<void> {
    await this.showLog(session, await this.readLog(session));
  }

  private async readLog(session: Session): Promise<RemoteLog> {
    const { id, environment, cwd, acpSessionId } = session;
    const read = Symbol();
    this.logReads.set(id, read);
    const canRead = environment.kind === 'remote' && cwd && acpSessionId;
    const parsed = canRead
      ? await makeRemoteSessionTranscriptReader(this.deps.remoteShell, environment.workspaceId).read(cwd, acpSessionId)
      : null;
    const isLatest = this.logReads.get(id) === read;
    if (isLatest) this.logReads.delete(id);
    return { parsed, isLatest };
  }

  /**
   * Shows the log only if the session is still on the screen and no turn has begun since. During a turn, the page
   * already shows more than the log contains.
   */
  private async showLog({ id, lastUserPromptAt }: Session, { parsed, isLatest }: RemoteLog): Promise<void> {
    if (!isLatest || !parsed) return;
    await this.view.enqueue(async () => {
      const session = await this.deps.sessionStore.get(id);
      if (!session || !this.canShowLog(session) || session.lastUserPromptAt !== lastUserPromptAt) return;
      // The page ignores the log if it has already begun the next queued prompt.
      if (!session.queuedMessages?.length) this.sessionIds.delete(id);
      // Keep the session's title: if the user changed it while the session was not connected, the log doesn't contain
      // the change.
      this.view.show({ ...toConversation(session, joinWithLog(session, parsed)), source: 'workspace' });
    });
  }

  private canShowLog({ id, scope }: Session): boolean {
    const { messageSender, sessionManager } = this.deps;
    return sessionManager.activeSessionIdForScope(scope) === id && !messageSender.isBusy(id);
  }
}

const warnAbout = (sessionId: string) => (error: unknown) =>
  log.warn({ sessionId }, 'could not complete the conversation', error);

/** Whether the conversation was compacted after its last prompt. */
const wasCompactedLast = ({ messages }: ParsedSession): boolean =>
  messages.findLastIndex(({ role }) => role === 'compaction') > messages.findLastIndex(({ role }) => role === 'user');

export const toConversation = (session: Session, loaded: LoadedTranscript): MainEventOf<'loadMessages'> => ({
  type: 'loadMessages',
  sessionId: session.id,
  scope: session.scope,
  messages: loaded.messages,
  context: buildEmitContext(loaded),
  ...(isRemoteSession(session) && { source: 'record' }),
});
