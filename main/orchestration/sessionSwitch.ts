// Brings a session onto the screen: its tab, its conversation, and the requests in it that are waiting for the user.
// Requests are handled one after the other, in the order of the clicks. A page that has just loaded is also told about
// all other sessions that are working.
import type { MainEvent, MainEventOf } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import { joinWithLog, maybeSyncSessionTitle, readLog } from '@/main/sessions/loadConversation';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import type { SessionConfig } from '@/shared/types/message';
import { isRemoteSession, type Session, type SessionScope } from '@/shared/types/session';
import type { ToolTranscriptItem } from '@/shared/types/transcript';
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
  readonly busySessionIds: string[];
  /** Whether the agent has the session open. */
  isOpen(sessionId: string): boolean;
  /** Returns the session with the prompt that it is sending or working on, and with the reply so far. */
  withRunningTurn(session: Session): Session;
  /** Returns what the user has just chosen for the session. Its record may not contain that yet. */
  latestChoices(sessionId: string): Partial<SessionConfig>;
  getOpenToolCallMessages(sessionId: string): MainEventOf<'toolCall' | 'toolCallUpdate'>[];
  getPendingApprovalMessages(sessionId: string): MainEventOf<'requestApproval'>[];
  getPendingElicitationMessages(sessionId: string): MainEventOf<'elicitationRequest'>[];
  getPendingSubagentMessages(): MainEvent[];
  readonly steers: {
    /** If a local session's turn was cut off when the application exited, this returns its steers to the composer. */
    recover(session: Session): void;
    /** Shows the steers that the agent hasn't picked up yet. */
    show(sessionId: string): void;
  };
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
   * The sessions that were working when the page was loaded. Their conversations are sent with its first request, because
   * the previous page may still have been changing their queues.
   */
  private unseen = new Set<string>();
  /** Incremented for every page load, so that answers to requests of an earlier page can be discarded. */
  pageCount = 0;
  private readonly incomplete: IncompleteConversations;

  readonly longConversations = new LongConversations();

  constructor(private readonly deps: SessionSwitchDeps) {
    this.incomplete = new IncompleteConversations(deps, this);
  }

  /** Sends the conversation, or only its end if it is long. */
  show(conversation: MainEventOf<'loadMessages'>): void {
    const { toolCallIds } = this.deps.sessionStatusPolicy.backgroundWork(conversation.sessionId);
    // The log doesn't show whether a background command is still running or was killed, but the status policy knows.
    const backgroundCallIds = conversation.messages.flatMap((item) => {
      const id = item.type === 'tool' && item.backgroundRunning ? bareToolCallId(item.id) : '';
      return toolCallIds.includes(id) ? [id] : [];
    });
    const { permissionMode = conversation.context.permissionMode, modelId = conversation.context.modelId } =
      this.deps.messageSender.latestChoices(conversation.sessionId);
    const event = {
      ...conversation,
      context: { ...conversation.context, permissionMode, modelId },
      ...(backgroundCallIds.length > 0 && { backgroundCallIds }),
    };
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

  /** Sends the active session of a mode to the page again, and then the other sessions that the page hasn't seen yet. */
  pull(scope: SessionScope): Promise<void> {
    const { sessionManager, sessionStore } = this.deps;
    const shown = this.enqueue(async () => {
      const id = sessionManager.activeSessionIdForScope(scope);
      const session = id === undefined ? null : await sessionStore.get(id);
      if (session) await this.present(session, false);
      emitTabState(this.deps, scope);
    });
    return this.enqueue(async () => {
      for (const sessionId of this.unseen) {
        const sent = sessionStore.get(sessionId).then((other) => other && this.sendConversation(other));
        await sent.catch((error: unknown) => log.warn({ sessionId }, 'could not load a running conversation', error));
      }
      return shown;
    });
  }

  /** `isRequested` is false if the user has only returned to the session's mode or reloaded the page. */
  private async present(session: Session, isRequested: boolean): Promise<void> {
    const { emit, messageSender, unsentPrompts } = this.deps;
    const { id, scope } = session;
    // A remote session gets its commands and models from the agent in its workspace, not from the local one.
    if (!isRemoteSession(session)) void this.deps.prewarm(session);
    await this.sendConversation(session);
    if (isRemoteSession(session)) void this.incomplete.connect(session, isRequested);
    const firstPrompt = unsentPrompts.firstPromptOf(id);
    if (firstPrompt) emit({ type: 'showFirstPrompt', promptId: firstPrompt.id, scope, sessionId: id });
    if (!isRemoteSession(session)) messageSender.steers.recover(session);
  }

  /**
   * If the session was already working when the page was loaded, the conversation replaces all that the page has received
   * since then. In the log, a tool call without a result looks failed, so open calls are left out and announced again.
   */
  private async sendConversation(session: Session): Promise<void> {
    const { emit, messageSender } = this.deps;
    const { id } = session;
    const isComplete = this.unseen.delete(id);
    if (isComplete) this.incomplete.add(id);
    const conversation = await this.readConversation(session);
    const calls = isComplete ? messageSender.getOpenToolCallMessages(id) : [];
    const open = new Set(calls.map(({ toolCallId }) => toolCallId));
    // Calls of earlier turns may have the same ids, but they have ended.
    const hasEnded = ({ timestamp, backgroundRunning }: ToolTranscriptItem) => timestamp && !backgroundRunning;
    const messages = conversation.messages.filter(
      (item) => item.type !== 'tool' || !open.has(bareToolCallId(item.id)) || hasEnded(item),
    );
    this.show({ ...conversation, messages, isComplete });
    for (const call of calls) emit(call);
    if (isComplete) messageSender.steers.show(id);
    // Emit these directly instead of through the messenger, which would show their desktop notifications again.
    for (const request of messageSender.getPendingApprovalMessages(id)) emit(request);
    for (const question of messageSender.getPendingElicitationMessages(id)) emit(question);
  }

  /** The running turn comes last, so that nothing is missing between this conversation and the events that follow it. */
  async readConversation(session: Session): Promise<MainEventOf<'loadMessages'>> {
    const { messageSender, sessionStore } = this.deps;
    const { id } = session;
    const log = await readLog(session);
    await maybeSyncSessionTitle(this.deps, session, log?.title);
    // While the agent has the session open, its log only contains choices that the application has passed on.
    const isElsewhere = log && !messageSender.isOpen(id);
    const record = (await (isElsewhere ? sessionStore.adoptChoices(id, log) : sessionStore.get(id))) ?? session;
    return toConversation(record, joinWithLog(messageSender.withRunningTurn(record), log));
  }

  /** Returns a prompt that never reached the agent to its composer, in the main process and on the page. */
  returnPrompt(prompt: UnsentPrompt): void {
    const { composer: sessionId, text, attachments } = prompt;
    this.deps.unsentPrompts.putBack(prompt);
    this.deps.emit({ type: 'steerQueueDropped', sessionId, steering: [text], attachments });
  }

  /**
   * Call this when the window shows another page. It receives all events from now on, so it must know what is going on.
   * Since it also sends the queued prompts, this includes the sessions that aren't on the screen.
   */
  pageReplaced(): void {
    const { emit, messageSender, repeatStartProgress, sessionStatusPolicy } = this.deps;
    const { busySessionIds } = messageSender;
    const { compactions } = sessionStatusPolicy;
    this.incomplete.clear();
    this.longConversations.clear();
    // The page ignores events of sessions that it doesn't know. At startup there are none yet, so the first page doesn't
    // have to wait for this.
    if (this.pageCount++ > 0) emitSessionMetas(this.deps);
    for (const sessionId of busySessionIds) {
      emit({ type: 'streamStart', sessionId });
      repeatStartProgress(sessionId);
    }
    for (const [sessionId, { reason, ...times }] of compactions)
      emit({ type: 'agentActivity', sessionId, event: { kind: 'compaction_start', reason }, ...times });
    // Requests from subagents are shown above every conversation, not only above the one they belong to.
    for (const event of messageSender.getPendingSubagentMessages()) emit(event);
    this.unseen = new Set([...busySessionIds, ...compactions.keys()]);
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
