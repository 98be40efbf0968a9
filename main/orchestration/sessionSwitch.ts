// Brings a session onto the screen: its tab, its conversation, and the requests in it that are waiting for the user.
// Requests are handled one after the other, in the order of the clicks. A page that has just loaded is also told about
// all other sessions that are working.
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
import { emitSessionMetas, emitTabState, emitTabStates, type SessionListServices } from './sessionLists';
import { LongConversations } from './longConversations';
import type { ClosedTab } from './sessionManager';
import type { SessionStatusPolicy } from './sessionStatusPolicy';

const log = createLogger('sessionSwitch');

/** What a switch needs from the service that runs the turns. */
export interface LiveTurns extends ConnectableTurns {
  readonly streamingSessionIds: string[];
  /** The sessions whose prompts have not reached the agent yet. */
  readonly startingSessionIds: string[];
  /** Whether the agent has the session open. */
  isOpen(sessionId: string): boolean;
  streamedText(sessionId: string): { text: string; messageId?: string };
  getOpenToolCallMessages(sessionId: string): MainEventOf<'toolCall' | 'toolCallUpdate'>[];
  getPendingApprovalMessages(sessionId: string): MainEventOf<'requestApproval'>[];
  getPendingElicitationMessages(sessionId: string): MainEventOf<'elicitationRequest'>[];
  getPendingSubagentMessages(): MainEvent[];
  /** Returns the prompt that the session is sending or working on. */
  pendingPrompt(sessionId: string): UserChatMessage | undefined;
  /** Saves what the running turns have streamed so far. */
  saveStreamContexts(): Promise<void>;
  /** If a local session's turn was cut off when the application exited, `recover` returns its steers to the composer. */
  readonly steers: { recover(session: Session): void };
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

export class SessionSwitchService {
  private tail: Promise<unknown> = Promise.resolve();
  /**
   * The sessions that were already working when the page first requested something, and that it has not been told about
   * yet.
   */
  private unseen?: Set<string>;
  /** Incremented for every page load, so that answers to requests of an earlier page can be discarded. */
  pageCount = 0;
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

  /**
   * Accepts the application's id or the agent's. `time` is when the user chose the session. If they have chosen something
   * else since, only the conversation is sent.
   */
  switch(id: string, time = performance.now()): Promise<void> {
    return this.enqueue(() => this.open(id, time));
  }

  /**
   * Removes a tab and shows the one that follows it. This is queued like a click: an earlier click can't open the
   * removed tab again, and a later click isn't overridden by the tab that follows.
   */
  leave(removeTab: () => Promise<ClosedTab>): Promise<void> {
    const { sessionManager, sessionStore } = this.deps;
    const time = performance.now();
    return this.enqueue(async () => {
      const { switchToId } = await removeTab();
      const next = switchToId === undefined ? undefined : sessionStore.findMetaSync(switchToId);
      // Announce the next session before sending the lists without the removed one. If its chat disappeared from the
      // lists first, the page would show the composer.
      if (next) sessionManager.activate(next, time);
      emitTabStates(this.deps);
      if (switchToId !== undefined) await this.open(switchToId, time);
    });
  }

  private async open(id: string, time: number): Promise<void> {
    const { sessionManager } = this.deps;
    const session = await sessionManager.openSession(id, { time });
    if (!session) return;
    emitTabState(this.deps, session.scope);
    await this.present(session, true);
  }

  /** Sends the active session of a mode to the page again. */
  pull(scope: SessionScope): Promise<void> {
    const { emit, messageSender, sessionManager, sessionStatusPolicy, sessionStore } = this.deps;
    if (!this.unseen) {
      const { streamingSessionIds, startingSessionIds } = messageSender;
      this.unseen = new Set([...streamingSessionIds, ...startingSessionIds, ...sessionStatusPolicy.compactions.keys()]);
      // Requests from subagents are shown above every conversation, not only above the one they belong to.
      for (const event of messageSender.getPendingSubagentMessages()) emit(event);
    }
    return this.enqueue(async () => {
      const id = sessionManager.activeSessionIdForScope(scope);
      const session = id === undefined ? null : await sessionStore.get(id);
      if (session) await this.present(session, false);
      emitTabState(this.deps, scope);
      // A page that has just loaded also needs the other sessions that are working, because it sends their queued prompts.
      for (const other of this.unseen ?? []) this.presentUnseen(other);
    });
  }

  private presentUnseen(id: string): void {
    this.enqueue(async () => {
      const session = this.unseen?.has(id) ? await this.deps.sessionStore.get(id) : null;
      if (session) await this.present(session, false);
    }).catch((error: unknown) => log.warn({ sessionId: id }, 'could not load a running conversation', error));
  }

  /** `isRequested` is false if the user has only returned to the session's mode or reloaded the page. */
  private async present(session: Session, isRequested: boolean): Promise<void> {
    const { emit, messageSender } = this.deps;
    const { id, scope } = session;
    // A remote session gets its commands and models from the agent in its workspace, not from the local one.
    if (!isRemoteSession(session)) void this.deps.prewarm(session);
    if (this.unseen?.delete(id)) await this.resume(session);
    else this.show(await this.readConversation(session));
    if (isRemoteSession(session)) void this.incomplete.connect(session, isRequested);
    const firstPrompt = this.deps.unsentPrompts.firstPromptOf(id);
    if (firstPrompt)
      emit({ type: 'restoreDraft', promptId: firstPrompt.id, text: firstPrompt.text, scope, sessionId: id });
    if (!isRemoteSession(session)) messageSender.steers.recover(session);
    // Emit these directly instead of through the messenger, which would show their desktop notifications again.
    for (const request of messageSender.getPendingApprovalMessages(id)) emit(request);
    for (const question of messageSender.getPendingElicitationMessages(id)) emit(question);
  }

  private isRunning(sessionId: string): boolean {
    const { messageSender } = this.deps;
    return messageSender.isStreaming(sessionId) || messageSender.startingSessionIds.includes(sessionId);
  }

  /** Shows a session that was already working when the page was loaded. */
  private async resume(session: Session): Promise<void> {
    const { emit, messageSender, sessionStatusPolicy } = this.deps;
    const { id } = session;
    let savedText = '';
    const conversation = await this.readConversation(session, async () => {
      savedText = messageSender.streamedText(id).text;
      await messageSender.saveStreamContexts();
    });
    if (this.isRunning(id)) this.showRunning(conversation, savedText);
    else this.show(conversation);
    this.deps.repeatStartProgress(id);
    const compaction = sessionStatusPolicy.compactions.get(id);
    if (!compaction) return;
    const { reason, ...times } = compaction;
    emit({ type: 'agentActivity', sessionId: id, event: { kind: 'compaction_start', reason }, ...times });
  }

  /**
   * In the log, a tool call without a result looks failed, so open calls are left out and announced again. The
   * conversation contains the turn's text up to `savedText`; what the agent has streamed since then follows it.
   */
  private showRunning(conversation: MainEventOf<'loadMessages'>, savedText: string): void {
    const { emit, messageSender } = this.deps;
    const { sessionId } = conversation;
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

  /** `saveTurn` is called when the log has been read, before the record is. */
  private async readConversation(session: Session, saveTurn = async () => {}): Promise<MainEventOf<'loadMessages'>> {
    const { messageSender, sessionStore } = this.deps;
    const loaded = await loadNonStreamingMessages(session, undefined, async (log) => {
      await saveTurn();
      await maybeSyncSessionTitle(this.deps, session, log?.title);
      // While the agent has the session open, its log only contains choices that the application has passed on.
      const isElsewhere = log && !messageSender.isOpen(session.id);
      const record = await (isElsewhere ? sessionStore.adoptChoices(session.id, log) : sessionStore.get(session.id));
      return this.withPrompt(record ?? session);
    });
    return toConversation(session, loaded);
  }

  /** The record contains a prompt only once its turn has begun. */
  private withPrompt(session: Session): Session {
    const prompt = this.deps.messageSender.pendingPrompt(session.id);
    if (!prompt?.messageId || containsPrompt(session, prompt.messageId)) return session;
    return { ...session, messages: [...session.messages, prompt] };
  }

  /** Returns a prompt that never reached the agent to its composer, in the main process and on the page. */
  returnPrompt(prompt: UnsentPrompt): void {
    const { composer: sessionId, text, attachments } = prompt;
    this.deps.unsentPrompts.putBack(prompt);
    this.deps.emit({ type: 'steerQueueDropped', sessionId, steering: [text], attachments });
  }

  /** Call this when the window shows another page. */
  pageReplaced(): void {
    this.pageCount++;
    this.incomplete.clear();
    this.longConversations.clear();
    this.unseen = undefined;
    // The page receives all events from now on, but ignores those of sessions that it doesn't know.
    emitSessionMetas(this.deps);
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
