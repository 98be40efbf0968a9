// Brings a session onto the screen: its tab, its conversation, its draft, and what of it still waits for the user.
// Requests run one after the other in the order of the clicks, so that the last one has the last word.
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
import type { SessionStore } from '@/main/sessions/sessionStore';
import { isRemoteSession, type Session, type SessionScope } from '@/shared/types/session';
import type { ChatMessage } from '@/shared/types/transcript';
import { sameSteerText } from '@/shared/utils/imageReferences';
import { isInTerminal } from '@/shared/utils/sessions';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import type { SessionContext } from './sessionCwd';
import { emitTabState, emitTabStates, type SessionListServices } from './sessionLists';
import { LongConversations } from './longConversations';
import type { ClosedTab } from './sessionManager';
import type { SessionStatusPolicy } from './sessionStatusPolicy';

const log = createLogger('sessionSwitch');

/** What a switch asks of whoever runs the turns. */
export interface LiveTurns {
  readonly streamingSessionIds: string[];
  /** Their prompts have not reached the agent yet. */
  readonly startingSessionIds: string[];
  isStreaming(sessionId: string): boolean;
  /** Also true for a send that has not reached the agent yet. */
  isBusy(sessionId: string): boolean;
  getOpenToolCallMessages(sessionId: string): MainEventOf<'toolCall' | 'toolCallUpdate'>[];
  getPendingApprovalMessages(sessionId: string): MainEventOf<'requestApproval'>[];
  getPendingElicitationMessages(sessionId: string): MainEventOf<'elicitationRequest'>[];
  getPendingSubagentMessages(): MainEvent[];
  /** Writes what the running turns have streamed so far. */
  saveStreamContexts(): Promise<void>;
  /** The page that would take an unsent prompt back is gone. */
  composersGone(): void;
}

export interface SessionSwitchDeps extends SessionListServices {
  sessionStore: SessionStore;
  messageSender: LiveTurns;
  sessionStatusPolicy: Pick<SessionStatusPolicy, 'compactions' | 'backgroundTaskUpdated' | 'backgroundWork'>;
  /** The agent has finished the session's compaction and could not report that. */
  endCompaction(sessionId: string): void;
  remoteShell: RemoteExec;
  /** Tells again how far the start of a session in its workspace is, if one runs. */
  repeatStartProgress(sessionId: string): void;
  /** Asks the harness early what it offers in the session's folder. */
  prewarm(context: SessionContext): Promise<unknown>;
}

interface WaitingSwitch {
  id: string;
  isDropped: boolean;
}

export class SessionSwitchService {
  private tail: Promise<unknown> = Promise.resolve();
  /** Switches whose turn has not come. */
  private readonly waiting = new Set<WaitingSwitch>();
  /** The step of the running switch that makes its session the active one. */
  private opening: Promise<unknown> = Promise.resolve();
  /** The page has not asked for anything yet, so it may have missed what was pushed. */
  private isPageNew = false;
  /** Turns that began before the current page could hear of them and that it has not been told of. */
  private unseenTurns = new Set<string>();
  /** The same for compactions. */
  private unseenCompactions = new Set<string>();
  /** By mode: the number of the user's latest wish to see something there. */
  private readonly latestWish: Partial<Record<SessionScope, number>> = {};
  private wishCount = 0;
  /** What an earlier page has asked for, nobody waits for any more. */
  pageCount = 0;
  /** Conversations on the page that lack a part of their running turn, which came while nobody could show it. */
  private readonly incomplete = new Set<string>();
  /** Logs that are being read in their workspaces, each by its session and the last prompt that it can have. */
  private readonly remoteReads = new Set<string>();

  readonly longConversations = new LongConversations();

  constructor(private readonly deps: SessionSwitchDeps) {}

  private show(conversation: MainEventOf<'loadMessages'>): void {
    const { toolCallIds } = this.deps.sessionStatusPolicy.backgroundWork(conversation.sessionId);
    // The log cannot tell a command that still runs from one that was killed.
    const backgroundCallIds = conversation.messages.flatMap((item) => {
      const id = item.type === 'tool' && item.backgroundRunning ? bareToolCallId(item.id) : '';
      return toolCallIds.includes(id) ? [id] : [];
    });
    const told = backgroundCallIds.length > 0 ? { ...conversation, backgroundCallIds } : conversation;
    this.deps.emit(this.longConversations.shorten(told));
  }

  /** Runs once all that was asked for before has been done, whatever came of it. */
  enqueue<T>(task: () => Promise<T>): Promise<T> {
    const result = this.tail.then(task);
    this.tail = result.catch(() => {});
    return result;
  }

  /** Takes either id. Null when there is nothing to open, or a new chat was begun meanwhile. */
  switch(id: string, draft?: string): Promise<Session | null> {
    this.meetPage();
    this.latestWish[this.scopeOf(id)] = ++this.wishCount;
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
   * To be called when the user asks for a new session, which may take minutes to make; the answer opens it. What the
   * user has turned to meanwhile stays on the screen.
   */
  expectSession(scope: SessionScope): (id: string) => Promise<void> {
    const { sessionManager } = this.deps;
    const modeThen = sessionManager.activeScope;
    const wish = ++this.wishCount;
    return (id) =>
      this.enqueue(async () => {
        if ((this.latestWish[scope] ?? 0) > wish) return;
        this.latestWish[scope] = wish;
        const modeNow = sessionManager.activeScope;
        await this.open(id);
        if (modeNow !== modeThen) sessionManager.setActiveScope(modeNow);
      });
  }

  /**
   * Removes a tab in its place among the clicks and shows the one that follows it: an earlier click cannot open it
   * again, and its neighbour does not take a later one away.
   */
  leave(removeTab: () => Promise<ClosedTab>): Promise<void> {
    return this.enqueue(async () => {
      const { switchToId } = await removeTab();
      const { sessionManager } = this.deps;
      const next = switchToId === undefined ? undefined : sessionManager.findSessionMeta(switchToId);
      // Told before the lists that lack the removed session: a page whose chat is gone from them shows the composer.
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
    await this.present(session);
    return session;
  }

  /** Sends again what is active in a mode. */
  pull(scope: SessionScope): Promise<void> {
    this.meetPage();
    return this.enqueue(async () => {
      const { sessionManager, sessionStore } = this.deps;
      const id = sessionManager.activeSessionIdForScope(scope);
      const session = id === undefined ? null : await sessionStore.get(id);
      if (session) await this.present(session);
      emitTabState(this.deps, scope);
    });
  }

  /** Leaves the mode without an active session. Clicks from before, still waiting, do not take the new chat away. */
  async startNewChat(scope: SessionScope): Promise<void> {
    for (const request of this.waiting) request.isDropped ||= this.scopeOf(request.id) === scope;
    this.latestWish[scope] = ++this.wishCount;
    await this.opening;
    this.deps.sessionManager.startNewChat(scope);
    emitTabState(this.deps, scope);
  }

  private scopeOf(id: string): SessionScope {
    const metas = this.deps.sessionStore.listMeta();
    return metas.find((meta) => meta.id === id || meta.acpSessionId === id)?.scope ?? 'chat';
  }

  private async present(stored: Session): Promise<void> {
    const { emit, sessionManager, sessionStore, messageSender } = this.deps;
    const { compactions } = this.deps.sessionStatusPolicy;
    const { id, scope } = stored;
    const { session, unsent } = await this.withoutUnsentPrompt(stored);
    // In a remote workspace its own agent says what it offers.
    if (!isRemoteSession(session)) void this.deps.prewarm(session);
    const isRunning = () => messageSender.isStreaming(id) || messageSender.startingSessionIds.includes(id);
    const isResumed = this.unseenTurns.delete(id) && isRunning();
    const conversation = await this.readConversation(isResumed ? await this.withRunningTurn(session) : session);
    if (isResumed && isRunning()) this.resume(id, conversation);
    else this.show(conversation);
    this.showRemoteLog(session);
    if (isResumed) this.deps.repeatStartProgress(id);
    if (this.unseenCompactions.delete(id) && compactions.has(id))
      emit({ type: 'agentActivity', sessionId: id, event: { kind: 'compaction_start', reason: compactions.get(id) } });
    // The first prompt of a session was never sent when the page or the application ended just before.
    // A terminal begins with it by itself.
    const isUnused = conversation.messages.length === 0 && !unsent && !isInTerminal(session);
    const draft = sessionManager.getDraft(id) ?? (isUnused && session.firstPrompt);
    if (draft) emit({ type: 'restoreDraft', text: draft, scope, sessionId: id });
    if (unsent) emit(unsent);
    // The application has ended in the middle of their turn.
    if (session.waitingSteers && !isRunning()) {
      if (!isRemoteSession(session))
        emit({ type: 'steerQueueDropped', sessionId: id, steering: session.waitingSteers });
      await sessionStore.forgetWaitingSteers(id);
    }
    // Not through the messenger: the user has been notified of them.
    for (const request of messageSender.getPendingApprovalMessages(id)) emit(request);
    for (const question of messageSender.getPendingElicitationMessages(id)) emit(question);
  }

  /** A prompt that nobody is sending any more leaves the conversation; `unsent` puts it back into the composer. */
  private async withoutUnsentPrompt(
    stored: Session,
  ): Promise<{ session: Session; unsent?: MainEventOf<'steerQueueDropped'> }> {
    const { messageSender, sessionStore } = this.deps;
    const { id, isLastPromptUnsent, messages } = stored;
    const prompt = messages.at(-1);
    if (!isLastPromptUnsent || prompt?.role !== 'user') return { session: stored };
    if ((await hasReachedAgent(stored, prompt)) || messageSender.isBusy(id)) return { session: stored };
    const { content, attachments } = prompt;
    const session = (await sessionStore.takeUnsentPromptBack(id)) ?? stored;
    return { session, unsent: { type: 'steerQueueDropped', sessionId: id, steering: [content], attachments } };
  }

  /** To the log a call without a result has failed. Those that still run are announced anew, so that they go on live. */
  private resume(sessionId: string, conversation: MainEventOf<'loadMessages'>): void {
    const { emit, messageSender } = this.deps;
    const calls = messageSender.getOpenToolCallMessages(sessionId);
    const open = new Set(calls.map(({ toolCallId }) => toolCallId));
    const prompt = conversation.messages.findLastIndex(({ type }) => type === 'user');
    const messages = conversation.messages.filter(
      (item, index) => index < prompt || item.type !== 'tool' || !open.has(bareToolCallId(item.id)),
    );
    this.incomplete.add(sessionId);
    this.show({ ...conversation, messages, isRunning: true });
    emit({ type: 'streamStart', sessionId });
    for (const call of calls) emit(call);
  }

  /** A turn reaches its record only when it ends, unless it is asked to. */
  private async withRunningTurn(session: Session): Promise<Session> {
    await this.deps.messageSender.saveStreamContexts();
    return (await this.deps.sessionStore.get(session.id)) ?? session;
  }

  private async readConversation(session: Session): Promise<MainEventOf<'loadMessages'>> {
    const loaded = await loadNonStreamingMessages(session);
    await maybeSyncSessionTitle(this.deps, session, loaded.context.title);
    return toConversation(session, loaded);
  }

  /** The log of a remote session can take minutes to come, for which neither the user nor the next switch waits. */
  private showRemoteLog(session: Session): void {
    const key = `${session.id} ${session.lastUserPromptAt}`;
    if (this.remoteReads.has(key) || this.deps.messageSender.isBusy(session.id)) return;
    this.remoteReads.add(key);
    readRemoteLog(this.deps.remoteShell, session)
      .finally(() => this.remoteReads.delete(key))
      .then((parsed) => parsed && this.showLog(session, parsed))
      .catch(logUnshown(session.id));
  }

  /** Shown only while the session is on the screen as it was: a turn that has begun since tells more than the log. */
  private showLog({ id, lastUserPromptAt }: Session, parsed: ParsedSession): Promise<void> {
    return this.enqueue(async () => {
      const session = await this.deps.sessionStore.get(id);
      if (!session || !this.canShowLog(session) || session.lastUserPromptAt !== lastUserPromptAt) return;
      // Its title stays: one that the user chose while the session was not connected is not in the log.
      this.show({ ...toConversation(session, joinWithLog(session, parsed)), source: 'workspace' });
    });
  }

  /** The session is connected with its workspace again. What the agent said and finished meanwhile is in its log. */
  remoteConnected(sessionId: string): void {
    this.catchUp(sessionId).catch(logUnshown(sessionId));
  }

  private async catchUp(sessionId: string): Promise<void> {
    const { messageSender, remoteShell, sessionStatusPolicy, sessionStore, endCompaction } = this.deps;
    const { toolCallIds, isCompacting } = sessionStatusPolicy.backgroundWork(sessionId);
    const hasBackgroundWork = isCompacting || toolCallIds.length > 0;
    if (messageSender.isStreaming(sessionId)) {
      this.incomplete.add(sessionId);
      if (!hasBackgroundWork) return;
    }
    const session = await sessionStore.get(sessionId);
    if (!session || !(hasBackgroundWork || this.canShowLog(session))) return;
    const parsed = await readRemoteLog(remoteShell, session);
    if (!parsed) return;
    this.endBackgroundTasks(sessionId, parsed);
    await this.showLog(session, parsed);
    // Last, since the prompts that wait for it are sent at once.
    if (isCompacting && endsCompacted(parsed)) endCompaction(sessionId);
  }

  private canShowLog({ id, scope }: Session): boolean {
    const { messageSender, sessionManager } = this.deps;
    return sessionManager.activeSessionIdForScope(scope) === id && !messageSender.isBusy(id);
  }

  /** Those that have ended while the link was down. */
  private endBackgroundTasks(sessionId: string, { backgroundSettles }: ParsedSession): void {
    const { emit, sessionStatusPolicy } = this.deps;
    for (const toolCallId of sessionStatusPolicy.backgroundWork(sessionId).toolCallIds) {
      const settle = backgroundSettles.get(toolCallId);
      if (!settle) continue;
      const status = settle.isError ? 'failed' : 'completed';
      emit({ type: 'toolCallUpdate', sessionId, toolCallId, status, restored: true });
      void sessionStatusPolicy.backgroundTaskUpdated(sessionId, toolCallId, status);
    }
  }

  pageReplaced(): void {
    this.isPageNew = true;
    this.pageCount++;
    this.deps.messageSender.composersGone();
    this.incomplete.clear();
    this.longConversations.clear();
  }

  /** A new page knows nothing of the turns that are running when it first asks. */
  private meetPage(): void {
    if (!this.isPageNew) return;
    this.isPageNew = false;
    const { emit, messageSender } = this.deps;
    this.unseenTurns = new Set([...messageSender.streamingSessionIds, ...messageSender.startingSessionIds]);
    this.unseenCompactions = new Set(this.deps.sessionStatusPolicy.compactions.keys());
    // What subagents ask shows above every conversation, not only above their parent's.
    for (const event of messageSender.getPendingSubagentMessages()) emit(event);
  }

  /**
   * Completes a conversation that lacks a part of the turn, unless its next turn has begun already. To be called also
   * when a turn could not begin.
   */
  turnEnded(sessionId: string): void {
    if (!this.incomplete.has(sessionId)) return;
    this.enqueue(async () => {
      const stored = await this.deps.sessionStore.get(sessionId);
      if (!stored) return;
      const { session, unsent } = await this.withoutUnsentPrompt(stored);
      if (unsent) this.deps.emit(unsent);
      const conversation = await this.readConversation(session);
      if (this.deps.messageSender.isBusy(sessionId)) return;
      this.incomplete.delete(sessionId);
      this.show(conversation);
      this.showRemoteLog(session);
    }).catch((error: unknown) => log.warn({ sessionId }, 'the conversation could not be completed', error));
  }
}

const logUnshown = (sessionId: string) => (error: unknown) =>
  log.warn({ sessionId }, 'the log of the remote session could not be shown', error);

/** Null when the log cannot be had, and for a session of this machine. */
async function readRemoteLog(shell: RemoteExec, session: Session): Promise<ParsedSession | null> {
  const { environment, cwd, acpSessionId } = session;
  if (environment.kind !== 'remote' || !cwd || !acpSessionId) return null;
  return makeRemoteSessionTranscriptReader(shell, environment.workspaceId).read(cwd, acpSessionId);
}

/** The conversation was compacted after its last prompt. */
const endsCompacted = ({ messages }: ParsedSession): boolean =>
  messages.findLastIndex(({ role }) => role === 'compaction') > messages.findLastIndex(({ role }) => role === 'user');

const toConversation = (session: Session, loaded: LoadedTranscript): MainEventOf<'loadMessages'> => ({
  type: 'loadMessages',
  sessionId: session.id,
  scope: session.scope,
  messages: loaded.messages,
  context: buildEmitContext(loaded),
  ...(isRemoteSession(session) && { source: 'record' }),
});

/** On a full disk the record could not tell that the turn had begun, but the agent's log does if it had room. */
async function hasReachedAgent(session: Session, { content, timestamp = 0 }: ChatMessage): Promise<boolean> {
  const logged = await loadNonStreamingMessages({ ...session, messages: [] });
  return logged.messages.some(
    (item) => item.type === 'user' && (item.timestamp ?? 0) >= timestamp && sameSteerText(item.content, content ?? ''),
  );
}
