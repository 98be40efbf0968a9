// Brings a session onto the screen: its tab, its conversation, its draft, and the requests in it that are waiting for
// the user. Requests are handled one after the other in the order of the clicks, so that the last click wins.
import type { MainEvent, MainEventOf } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import {
  buildEmitContext,
  joinWithLog,
  type LoadedTranscript,
  loadNonStreamingMessages,
  maybeSyncSessionTitle,
} from '@/main/sessions/loadConversation';
import type { ParsedSession } from '@/main/sessions/parseSessionLog';
import { makeRemoteSessionTranscriptReader, type RemoteExec } from '@/main/sessions/remoteTranscript';
import { lacksLastPrompt } from '@/main/sessions/mergeTranscripts';
import { containsPrompt } from '@/main/sessions/sessionRecord';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { settleOf, toTranscriptItems } from '@/main/sessions/transcript';
import type { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { isRemoteSession, type Session, type SessionScope } from '@/shared/types/session';
import type { ToolTranscriptItem, UserChatMessage } from '@/shared/types/transcript';
import type { UnsentPrompt } from '@/shared/types/unsentPrompt';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import type { SessionContext } from './sessionCwd';
import { emitTabState, emitTabStates, type SessionListServices } from './sessionLists';
import { LongConversations } from './longConversations';
import type { ClosedTab } from './sessionManager';
import type { SessionStatusPolicy } from './sessionStatusPolicy';

const log = createLogger('sessionSwitch');

/** What a switch needs from the service that runs the turns. */
export interface LiveTurns {
  readonly streamingSessionIds: string[];
  /** The sessions whose prompts have not reached the agent yet. */
  readonly startingSessionIds: string[];
  isStreaming(sessionId: string): boolean;
  /** Also true for a send that has not reached the agent yet. */
  isBusy(sessionId: string): boolean;
  getOpenToolCallMessages(sessionId: string): MainEventOf<'toolCall' | 'toolCallUpdate'>[];
  getPendingApprovalMessages(sessionId: string): MainEventOf<'requestApproval'>[];
  getPendingElicitationMessages(sessionId: string): MainEventOf<'elicitationRequest'>[];
  getPendingSubagentMessages(): MainEvent[];
  /** Returns the prompt that the session is sending or working on. */
  pendingPrompt(sessionId: string): UserChatMessage | undefined;
  /** Saves what the running turns have streamed so far. */
  saveStreamContexts(): Promise<void>;
  /**
   * Connects a remote session to its agent, unless it already is. A suspended workspace is only resumed if
   * `isRequested` is true.
   */
  connect(session: Session, isRequested: boolean): Promise<void>;
  /** Reports the end of a turn that a remote agent has finished while there was no connection, if there was one. */
  endLostTurn(sessionId: string): void;
}

export interface SessionSwitchDeps extends SessionListServices {
  sessionStore: SessionStore;
  unsentPrompts: UnsentPrompts;
  messageSender: LiveTurns;
  sessionStatusPolicy: Pick<SessionStatusPolicy, 'compactions' | 'backgroundTaskUpdated' | 'backgroundWork'>;
  /** Called when the agent has finished the session's compaction but could not report it. */
  endCompaction(sessionId: string): void;
  remoteShell: RemoteExec;
  /** If the session is being started in its workspace, sends its current progress again. */
  repeatStartProgress(sessionId: string): void;
  /** Asks the agent in advance for its commands and models in the session's folder. */
  prewarm(context: SessionContext): Promise<unknown>;
}

interface WaitingSwitch {
  id: string;
  isDropped: boolean;
}

export class SessionSwitchService {
  private tail: Promise<unknown> = Promise.resolve();
  /** Switches that have not begun yet. */
  private readonly waiting = new Set<WaitingSwitch>();
  /** The step of the current switch that makes its session the active one. */
  private opening: Promise<unknown> = Promise.resolve();
  /** The page has loaded but not requested anything yet, so it may have missed events. */
  private isPageNew = false;
  /** Turns that began before the current page could receive events, and that have not been announced to it yet. */
  private unseenTurns = new Set<string>();
  /** Like `unseenTurns`, for compactions. */
  private unseenCompactions = new Set<string>();
  /** For each mode, the number of the user's latest request to show something there. */
  private readonly latestRequest: Partial<Record<SessionScope, number>> = {};
  private requestCount = 0;
  /** Incremented for every page load, so that answers to requests of an earlier page can be discarded. */
  pageCount = 0;
  /**
   * Sessions whose conversation on the page lacks something, because the agent streamed it while no page could show it,
   * or while there was no connection to the session's workspace.
   */
  private readonly incomplete = new Set<string>();
  /** For each session whose remote log is being read, the latest read. An earlier one may lack the last turn. */
  private readonly logReads = new Map<string, symbol>();

  readonly longConversations = new LongConversations();

  constructor(private readonly deps: SessionSwitchDeps) {}

  private show(conversation: MainEventOf<'loadMessages'>): void {
    const { toolCallIds } = this.deps.sessionStatusPolicy.backgroundWork(conversation.sessionId);
    // The log doesn't show whether a background command is still running or was killed, but the status policy knows.
    const backgroundCallIds = conversation.messages.flatMap((item) => {
      const id = item.type === 'tool' && item.backgroundRunning ? bareToolCallId(item.id) : '';
      return toolCallIds.includes(id) ? [id] : [];
    });
    const event = backgroundCallIds.length > 0 ? { ...conversation, backgroundCallIds } : conversation;
    this.deps.emit(this.longConversations.shorten(event));
  }

  /** Runs the task after all earlier ones have finished or failed. */
  enqueue<T>(task: () => Promise<T>): Promise<T> {
    const result = this.tail.then(task);
    this.tail = result.catch(() => {});
    return result;
  }

  /**
   * Accepts the application's id or the agent's. Returns null if there is nothing to open, or if the user has begun a
   * new chat in the meantime.
   */
  switch(id: string, draft?: string): Promise<Session | null> {
    this.handleNewPage();
    this.latestRequest[this.scopeOf(id)] = ++this.requestCount;
    const request: WaitingSwitch = { id, isDropped: false };
    this.waiting.add(request);
    return this.enqueue(async () => {
      this.waiting.delete(request);
      if (!request.isDropped) return this.open(id, draft);
      const { sessionManager } = this.deps;
      if (draft !== undefined) sessionManager.setDraft(await sessionManager.resolveFileId(id), draft);
      return null;
    });
  }

  /**
   * Call this when the user requests a new session, because creating one may take minutes. The returned function opens
   * it, unless the user has opened something else in the meantime.
   */
  expectSession(scope: SessionScope): (id: string) => Promise<void> {
    const { sessionManager } = this.deps;
    const modeThen = sessionManager.activeScope;
    const requestNumber = ++this.requestCount;
    return (id) =>
      this.enqueue(async () => {
        if ((this.latestRequest[scope] ?? 0) > requestNumber) return;
        this.latestRequest[scope] = requestNumber;
        const modeNow = sessionManager.activeScope;
        await this.open(id);
        if (modeNow !== modeThen) sessionManager.setActiveScope(modeNow);
      });
  }

  /**
   * Removes a tab and shows the one that follows it. This is queued like a click: an earlier click can't open the
   * removed tab again, and a later click isn't overridden by the tab that follows.
   */
  leave(removeTab: () => Promise<ClosedTab>): Promise<void> {
    return this.enqueue(async () => {
      const { switchToId } = await removeTab();
      const { sessionManager, sessionStore } = this.deps;
      const next = switchToId === undefined ? undefined : sessionStore.findMetaSync(switchToId);
      // Announce the next session before sending the lists without the removed one. If its chat disappeared from the
      // lists first, the page would show the composer.
      if (next) sessionManager.activate(next);
      emitTabStates(this.deps);
      if (switchToId !== undefined) await this.open(switchToId);
    });
  }

  private async open(id: string, draft?: string): Promise<Session | null> {
    const { sessionManager } = this.deps;
    const opening = sessionManager.openSession(id);
    this.opening = opening.catch(() => {});
    const session = await opening;
    if (!session) return null;
    if (draft !== undefined) sessionManager.setDraft(session.id, draft);
    emitTabState(this.deps, session.scope);
    await this.present(session, true);
    return session;
  }

  /** Sends the active session of a mode to the page again. */
  pull(scope: SessionScope): Promise<void> {
    this.handleNewPage();
    return this.enqueue(async () => {
      const { sessionManager, sessionStore } = this.deps;
      const id = sessionManager.activeSessionIdForScope(scope);
      const session = id === undefined ? null : await sessionStore.get(id);
      if (session) await this.present(session, false);
      emitTabState(this.deps, scope);
      // A page that has just loaded also needs the other running sessions, because it sends their queued prompts.
      for (const other of this.unseenTurns) this.presentUnseen(other);
    });
  }

  private presentUnseen(id: string): void {
    this.enqueue(async () => {
      const session = this.unseenTurns.has(id) ? await this.deps.sessionStore.get(id) : null;
      if (session) await this.present(session, false);
    }).catch((error: unknown) => log.warn({ sessionId: id }, 'could not load a running conversation', error));
  }

  /** Deactivates the mode's current session. Earlier clicks that are still waiting don't replace the new chat. */
  async startNewChat(scope: SessionScope): Promise<void> {
    for (const request of this.waiting) request.isDropped ||= this.scopeOf(request.id) === scope;
    this.latestRequest[scope] = ++this.requestCount;
    await this.opening;
    this.deps.sessionManager.startNewChat(scope);
    emitTabState(this.deps, scope);
  }

  private scopeOf(id: string): SessionScope {
    const metas = this.deps.sessionStore.listMeta();
    return metas.find((meta) => meta.id === id || meta.acpSessionId === id)?.scope ?? 'chat';
  }

  /** `isRequested` is false if the user has only returned to the session's mode or reloaded the page. */
  private async present(session: Session, isRequested: boolean): Promise<void> {
    const { emit, sessionManager, sessionStore, messageSender } = this.deps;
    const { compactions } = this.deps.sessionStatusPolicy;
    const { id, scope } = session;
    // A remote session gets its commands and models from the agent in its workspace, not from the local one.
    if (!isRemoteSession(session)) void this.deps.prewarm(session);
    const isRunning = () => messageSender.isStreaming(id) || messageSender.startingSessionIds.includes(id);
    const isResumed = this.unseenTurns.delete(id) && isRunning();
    const conversation = await this.readConversation(isResumed ? await this.withRunningTurn(session) : session);
    if (isResumed && isRunning()) this.resume(id, conversation);
    else this.show(conversation);
    if (isRemoteSession(session)) this.connect(session, isRequested).catch(warnAboutLog(id));
    if (isResumed) this.deps.repeatStartProgress(id);
    if (this.unseenCompactions.delete(id) && compactions.has(id))
      emit({ type: 'agentActivity', sessionId: id, event: { kind: 'compaction_start', reason: compactions.get(id) } });
    const firstPrompt = this.deps.unsentPrompts.firstPromptOf(id);
    const text = firstPrompt?.text ?? sessionManager.getDraft(id);
    if (text) emit({ type: 'restoreDraft', promptId: firstPrompt?.id, text, scope, sessionId: id });
    // The application exited during the turn for which these steers were meant.
    if (session.waitingSteers && !isRunning()) {
      if (!isRemoteSession(session))
        emit({ type: 'steerQueueDropped', sessionId: id, steering: session.waitingSteers });
      await sessionStore.forgetWaitingSteers(id);
    }
    // Emit these directly instead of through the messenger, which would show their desktop notifications again.
    for (const request of messageSender.getPendingApprovalMessages(id)) emit(request);
    for (const question of messageSender.getPendingElicitationMessages(id)) emit(question);
  }

  /**
   * Shows a conversation whose turn is still running. In the log, a tool call without a result looks failed, so open
   * calls are left out and announced again.
   */
  private resume(sessionId: string, conversation: MainEventOf<'loadMessages'>): void {
    const { emit, messageSender } = this.deps;
    const calls = messageSender.getOpenToolCallMessages(sessionId);
    const open = new Set(calls.map(({ toolCallId }) => toolCallId));
    // Calls of earlier turns may have the same ids, but they have ended.
    const hasEnded = ({ timestamp, backgroundRunning }: ToolTranscriptItem) => timestamp && !backgroundRunning;
    const messages = conversation.messages.filter(
      (item) => item.type !== 'tool' || !open.has(bareToolCallId(item.id)) || hasEnded(item),
    );
    this.incomplete.add(sessionId);
    this.show({ ...conversation, messages, isRunning: true });
    emit({ type: 'streamStart', sessionId });
    for (const call of calls) emit(call);
  }

  /** Saves what the running turn has streamed so far, and reads the session again. */
  private async withRunningTurn(session: Session): Promise<Session> {
    await this.deps.messageSender.saveStreamContexts();
    return (await this.deps.sessionStore.get(session.id)) ?? session;
  }

  private async readConversation(stored: Session): Promise<MainEventOf<'loadMessages'>> {
    // The record contains a prompt only once its turn has begun.
    const prompt = this.deps.messageSender.pendingPrompt(stored.id);
    const isStored = !prompt?.messageId || containsPrompt(stored, prompt.messageId);
    const session = isStored ? stored : { ...stored, messages: [...stored.messages, prompt] };
    const loaded = await loadNonStreamingMessages(session);
    await maybeSyncSessionTitle(this.deps, session, loaded.context.title);
    return toConversation(session, loaded);
  }

  /**
   * Connects a remote session that is on the screen. Its agent may still be working on a prompt from before the
   * application's last exit, and wait for a permission.
   */
  private async connect(session: Session, isRequested: boolean): Promise<void> {
    const { id } = session;
    const { messageSender } = this.deps;
    await messageSender.connect(session, isRequested).catch((error: unknown) => {
      log.warn({ sessionId: id }, 'could not connect the remote session', error);
    });
    if (messageSender.isBusy(id)) this.incomplete.add(id);
    // A new connection may already have begun to read the log.
    else if (!this.logReads.has(id)) await this.showRemoteLog(session);
  }

  /**
   * Reads the log of a remote session and shows it. This can take minutes, so neither the user nor the next switch may
   * wait for it. Returns null if the log can't be read.
   */
  private async showRemoteLog(
    session: Session,
    beforeShown?: (parsed: ParsedSession) => Promise<void>,
  ): Promise<ParsedSession | null> {
    const { id } = session;
    const read = Symbol();
    this.logReads.set(id, read);
    const parsed = await readRemoteLog(this.deps.remoteShell, session);
    const isLatest = this.logReads.get(id) === read;
    if (isLatest) this.logReads.delete(id);
    if (parsed) await beforeShown?.(parsed);
    if (!isLatest) return parsed;
    if (parsed) await this.showLog(session, parsed);
    else this.incomplete.add(id);
    return parsed;
  }

  /**
   * Shows the log only if the session is still on the screen and no turn has begun since. During a turn, the page
   * already shows more than the log contains.
   */
  private showLog({ id, lastUserPromptAt }: Session, parsed: ParsedSession): Promise<void> {
    return this.enqueue(async () => {
      const session = await this.deps.sessionStore.get(id);
      if (!session) return;
      const canShow = this.canShowLog(session) && session.lastUserPromptAt === lastUserPromptAt;
      // The page ignores the log if it has already begun the next queued prompt.
      if (canShow && !session.queuedMessages?.length) this.incomplete.delete(id);
      else this.incomplete.add(id);
      if (!canShow) return;
      // Keep the session's title: if the user changed it while the session was not connected, the log doesn't contain
      // the change.
      this.show({ ...toConversation(session, joinWithLog(session, parsed)), source: 'workspace' });
    });
  }

  /**
   * Called when the session is connected to its workspace again. The log contains what the agent has done in the
   * meantime.
   */
  remoteConnected(sessionId: string): void {
    this.catchUp(sessionId).catch(warnAboutLog(sessionId));
  }

  private async catchUp(sessionId: string): Promise<void> {
    const { messageSender, sessionStatusPolicy, sessionStore, endCompaction } = this.deps;
    const { toolCallIds, isCompacting } = sessionStatusPolicy.backgroundWork(sessionId);
    const hasBackgroundWork = isCompacting || toolCallIds.length > 0;
    if (messageSender.isStreaming(sessionId)) {
      this.incomplete.add(sessionId);
      if (!hasBackgroundWork) return;
    }
    const session = await sessionStore.get(sessionId);
    if (!session) return;
    const isUnanswered = session.messages.at(-1)?.role === 'user';
    // Without the log, it isn't known whether the agent has received the last prompt.
    let hasLastPrompt = !isUnanswered;
    if (hasBackgroundWork || isUnanswered || this.canShowLog(session)) {
      const parsed = await this.showRemoteLog(session, async (ended) => {
        this.endBackgroundTasks(sessionId, ended);
        if (isUnanswered && !messageSender.isBusy(sessionId))
          hasLastPrompt = !(await this.returnLostPrompt(session, ended));
        // This also ends the possibility to rate the reply, which the log then offers again.
        if (hasLastPrompt && !session.queuedMessages?.length) messageSender.endLostTurn(sessionId);
      });
      if (parsed && isCompacting && wasCompactedLast(parsed)) endCompaction(sessionId);
    } else this.incomplete.add(sessionId);
    // Must come last, like the end of the compaction, because the page then immediately sends the next queued prompt.
    if (hasLastPrompt) messageSender.endLostTurn(sessionId);
  }

  /**
   * The connection may have been lost before the last prompt reached the agent. Returns whether the prompt was returned
   * to its composer.
   */
  private async returnLostPrompt({ id, messages }: Session, parsed: ParsedSession): Promise<boolean> {
    const prompt = messages.at(-1);
    if (prompt?.role !== 'user' || !prompt.messageId) return false;
    if (!lacksLastPrompt(toTranscriptItems(parsed.messages), toTranscriptItems(messages))) return false;
    const { messageId, content: text, attachments = [] } = prompt;
    this.returnPrompt({ id: messageId, composer: id, text, attachments });
    await this.deps.sessionStore.notePromptReturned(id, messageId);
    return true;
  }

  /** Returns a prompt that never reached the agent to its composer, in the main process and on the page. */
  returnPrompt(prompt: UnsentPrompt): void {
    const { composer: sessionId, text, attachments } = prompt;
    this.deps.unsentPrompts.putBack(prompt);
    this.deps.emit({ type: 'steerQueueDropped', sessionId, steering: [text], attachments });
  }

  private canShowLog({ id, scope }: Session): boolean {
    const { messageSender, sessionManager } = this.deps;
    return sessionManager.activeSessionIdForScope(scope) === id && !messageSender.isBusy(id);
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

  pageReplaced(): void {
    this.isPageNew = true;
    this.pageCount++;
    this.incomplete.clear();
    this.longConversations.clear();
  }

  /**
   * Called for every request of the page. On the first one after a reload, the running turns have not been announced to
   * the page yet.
   */
  private handleNewPage(): void {
    if (!this.isPageNew) return;
    this.isPageNew = false;
    const { emit, messageSender } = this.deps;
    this.unseenTurns = new Set([...messageSender.streamingSessionIds, ...messageSender.startingSessionIds]);
    this.unseenCompactions = new Set(this.deps.sessionStatusPolicy.compactions.keys());
    // Requests of subagents are shown above every conversation, not only above the one they belong to.
    for (const event of messageSender.getPendingSubagentMessages()) emit(event);
  }

  /**
   * Call this when a turn has ended or could not begin. If the page has missed a part of the turn, the conversation is
   * loaded again, unless the next turn has already begun.
   */
  turnEnded(sessionId: string): void {
    // A log that is being read now may lack the end of the turn.
    if (this.logReads.delete(sessionId)) this.incomplete.add(sessionId);
    if (!this.incomplete.has(sessionId)) return;
    this.enqueue(async () => {
      const session = await this.deps.sessionStore.get(sessionId);
      if (!session || !this.incomplete.has(sessionId)) return;
      const conversation = await this.readConversation(session);
      // The log of a remote session is read when the user opens the session again.
      if (this.deps.messageSender.isBusy(sessionId) || (isRemoteSession(session) && !this.canShowLog(session))) return;
      // The page ignores this if it has already begun the next queued prompt. Then load it again after that turn.
      if (!session.queuedMessages?.length) this.incomplete.delete(sessionId);
      this.show(conversation);
      if (isRemoteSession(session)) this.showRemoteLog(session).catch(warnAboutLog(sessionId));
    }).catch((error: unknown) => log.warn({ sessionId }, 'could not reload the conversation after its turn', error));
  }
}

const warnAboutLog = (sessionId: string) => (error: unknown) =>
  log.warn({ sessionId }, 'could not show the log of the remote session', error);

/** Returns null for a local session, or if the log can't be read. */
async function readRemoteLog(shell: RemoteExec, session: Session): Promise<ParsedSession | null> {
  const { environment, cwd, acpSessionId } = session;
  if (environment.kind !== 'remote' || !cwd || !acpSessionId) return null;
  return makeRemoteSessionTranscriptReader(shell, environment.workspaceId).read(cwd, acpSessionId);
}

/** Whether the conversation was compacted after its last prompt. */
const wasCompactedLast = ({ messages }: ParsedSession): boolean =>
  messages.findLastIndex(({ role }) => role === 'compaction') > messages.findLastIndex(({ role }) => role === 'user');

const toConversation = (session: Session, loaded: LoadedTranscript): MainEventOf<'loadMessages'> => ({
  type: 'loadMessages',
  sessionId: session.id,
  scope: session.scope,
  messages: loaded.messages,
  context: buildEmitContext(loaded),
  ...(isRemoteSession(session) && { source: 'record' }),
});
