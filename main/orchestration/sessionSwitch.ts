// Brings a session onto the screen: its tab, its conversation, its draft, and the requests in it that are waiting for
// the user. Requests are handled one after the other in the order of the clicks, so that the last click wins.
import type { MainEvent, MainEventOf } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import { loadNonStreamingMessages, maybeSyncSessionTitle } from '@/main/sessions/loadConversation';
import { containsPrompt } from '@/main/sessions/sessionRecord';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { isRemoteSession, type Session, type SessionScope } from '@/shared/types/session';
import type { ToolTranscriptItem, UserChatMessage } from '@/shared/types/transcript';
import type { UnsentPrompt } from '@/shared/types/unsentPrompt';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import {
  type ConnectableTurns,
  IncompleteConversations,
  type IncompleteConversationsDeps,
  toConversation,
} from './incompleteConversations';
import type { SessionContext } from './sessionCwd';
import { emitTabState, emitTabStates, type SessionListServices } from './sessionLists';
import { LongConversations } from './longConversations';
import type { ClosedTab } from './sessionManager';
import type { SessionStatusPolicy } from './sessionStatusPolicy';

const log = createLogger('sessionSwitch');

/** What a switch needs from the service that runs the turns. */
export interface LiveTurns extends ConnectableTurns {
  readonly streamingSessionIds: string[];
  /** The sessions whose prompts have not reached the agent yet. */
  readonly startingSessionIds: string[];
  streamedText(sessionId: string): { text: string; messageId?: string };
  getOpenToolCallMessages(sessionId: string): MainEventOf<'toolCall' | 'toolCallUpdate'>[];
  getPendingApprovalMessages(sessionId: string): MainEventOf<'requestApproval'>[];
  getPendingElicitationMessages(sessionId: string): MainEventOf<'elicitationRequest'>[];
  getPendingSubagentMessages(): MainEvent[];
  /** Returns the prompt that the session is sending or working on. */
  pendingPrompt(sessionId: string): UserChatMessage | undefined;
  /** Saves what the running turns have streamed so far. */
  saveStreamContexts(): Promise<void>;
}

export interface SessionSwitchDeps extends SessionListServices, IncompleteConversationsDeps {
  sessionStore: SessionStore;
  unsentPrompts: UnsentPrompts;
  messageSender: LiveTurns;
  sessionStatusPolicy: Pick<SessionStatusPolicy, 'compactions' | 'backgroundTaskUpdated' | 'backgroundWork'>;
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
  /** Turns that began before the current page could receive events, and that have not been announced to it yet. */
  private unseenTurns = new Set<string>();
  /** Like `unseenTurns`, for compactions. */
  private unseenCompactions = new Set<string>();
  /**
   * Prompts that returned to their composers while the page was loading. If it had already read the drafts by then, it
   * would replace them with its own.
   */
  private readonly unseenPrompts: UnsentPrompt[] = [];
  /** For each mode, the number of the user's latest request to show something there. */
  private readonly latestRequest: Partial<Record<SessionScope, number>> = {};
  private requestCount = 0;
  /** Incremented for every page load, so that answers to requests of an earlier page can be discarded. */
  pageCount = 0;
  /** The `pageCount` of the last page that has requested anything. A newer page may have missed events. */
  private knownPage = 0;
  private readonly incomplete: IncompleteConversations;

  readonly longConversations = new LongConversations();

  constructor(private readonly deps: SessionSwitchDeps) {
    this.incomplete = new IncompleteConversations(deps, {
      enqueue: (task) => this.enqueue(task),
      read: (session) => this.readConversation(session),
      show: (conversation) => this.show(conversation),
      returnPrompt: (prompt) => this.returnPrompt(prompt),
    });
  }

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

  /** Accepts the application's id or the agent's. Opens nothing if the user has begun a new chat in the meantime. */
  switch(id: string, draft?: string): Promise<void> {
    this.handleNewPage();
    this.latestRequest[this.scopeOf(id)] = ++this.requestCount;
    const request: WaitingSwitch = { id, isDropped: false };
    this.waiting.add(request);
    return this.enqueue(async () => {
      this.waiting.delete(request);
      if (!request.isDropped) return this.open(id, draft);
      const { sessionManager } = this.deps;
      if (draft !== undefined) sessionManager.setDraft(await sessionManager.resolveFileId(id), draft);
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

  private async open(id: string, draft?: string): Promise<void> {
    const { sessionManager } = this.deps;
    const opening = sessionManager.openSession(id);
    this.opening = opening.catch(() => {});
    const session = await opening;
    if (!session) return;
    if (draft !== undefined) sessionManager.setDraft(session.id, draft);
    emitTabState(this.deps, session.scope);
    await this.present(session, true);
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
      // A page that has just loaded also needs the other sessions that are busy, because it sends their queued prompts.
      for (const other of new Set([...this.unseenTurns, ...this.unseenCompactions])) this.presentUnseen(other);
    });
  }

  private presentUnseen(id: string): void {
    this.enqueue(async () => {
      const isUnseen = this.unseenTurns.has(id) || this.unseenCompactions.has(id);
      const session = isUnseen ? await this.deps.sessionStore.get(id) : null;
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
    const page = this.knownPage;
    const isRunning = () => messageSender.isStreaming(id) || messageSender.startingSessionIds.includes(id);
    const isResumed = this.unseenTurns.delete(id) && isRunning();
    const { text: savedText } = messageSender.streamedText(id);
    const conversation = await this.readConversation(isResumed ? await this.withRunningTurn(session) : session);
    // A page that has loaded in the meantime requests the session itself. With this answer, which lacks the text of the
    // running turn, it would ignore the complete one.
    if (page !== this.pageCount) return;
    if (isResumed && isRunning()) this.resume(id, conversation, savedText);
    else this.show(conversation);
    if (isRemoteSession(session)) void this.incomplete.connect(session, isRequested);
    if (isResumed) this.deps.repeatStartProgress(id);
    const compaction = compactions.get(id);
    if (this.unseenCompactions.delete(id) && compaction) {
      const { reason, ...times } = compaction;
      emit({ type: 'agentActivity', sessionId: id, event: { kind: 'compaction_start', reason }, ...times });
    }
    const firstPrompt = this.deps.unsentPrompts.firstPromptOf(id);
    const text = firstPrompt?.text ?? sessionManager.getDraft(id);
    if (text) emit({ type: 'restoreDraft', promptId: firstPrompt?.id, text, scope, sessionId: id });
    // The application exited during the turn for which these steers were meant.
    if (session.waitingSteers && !isRunning() && !isRemoteSession(session)) {
      emit({ type: 'steerQueueDropped', sessionId: id, steering: session.waitingSteers });
      await sessionStore.updateWaitingSteers(id, []);
    }
    // Emit these directly instead of through the messenger, which would show their desktop notifications again.
    for (const request of messageSender.getPendingApprovalMessages(id)) emit(request);
    for (const question of messageSender.getPendingElicitationMessages(id)) emit(question);
  }

  /**
   * Shows a conversation whose turn is still running. In the log, a tool call without a result looks failed, so open
   * calls are left out and announced again. The conversation contains the turn's text up to `savedText`; what the agent
   * has streamed since then follows it.
   */
  private resume(sessionId: string, conversation: MainEventOf<'loadMessages'>, savedText: string): void {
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
    const { text, messageId } = messageSender.streamedText(sessionId);
    const token = text.startsWith(savedText) ? text.slice(savedText.length) : text;
    if (token && messageId !== undefined) emit({ type: 'streamToken', sessionId, messageId, token });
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
    const now = Date.now();
    const session = isStored
      ? stored
      : { ...stored, messages: [...stored.messages, prompt], chosenAt: { model: now, permissionMode: now } };
    const loaded = await loadNonStreamingMessages(session);
    await maybeSyncSessionTitle(this.deps, session, loaded.context.title);
    return toConversation(session, loaded);
  }

  /** Returns a prompt that never reached the agent to its composer, in the main process and on the page. */
  returnPrompt(prompt: UnsentPrompt): void {
    this.keepReturned(prompt);
    this.showReturned(prompt);
  }

  /** Call this before the page is told that the prompt returns to its composer. */
  keepReturned(prompt: UnsentPrompt): void {
    this.deps.unsentPrompts.putBack(prompt);
    if (this.knownPage !== this.pageCount) this.unseenPrompts.push(prompt);
  }

  private showReturned({ composer: sessionId, text, attachments }: UnsentPrompt): void {
    this.deps.emit({ type: 'steerQueueDropped', sessionId, steering: [text], attachments });
  }

  pageReplaced(): void {
    this.pageCount++;
    this.incomplete.clear();
    this.longConversations.clear();
  }

  /**
   * Called for every request of the page. On the first one after a reload, the running turns have not been announced to
   * the page yet.
   */
  private handleNewPage(): void {
    if (this.knownPage === this.pageCount) return;
    this.knownPage = this.pageCount;
    const { emit, messageSender } = this.deps;
    this.unseenTurns = new Set([...messageSender.streamingSessionIds, ...messageSender.startingSessionIds]);
    this.unseenCompactions = new Set(this.deps.sessionStatusPolicy.compactions.keys());
    for (const prompt of this.unseenPrompts.splice(0)) this.showReturned(prompt);
    // Requests from subagents are shown above every conversation, not only above the one they belong to.
    for (const event of messageSender.getPendingSubagentMessages()) emit(event);
  }

  /** Call this when a turn has ended or could not begin. */
  turnEnded(sessionId: string): void {
    this.incomplete.turnEnded(sessionId);
  }

  /** Call this when a remote session is connected to its workspace again. */
  remoteConnected(sessionId: string): void {
    this.incomplete.connected(sessionId);
  }
}
