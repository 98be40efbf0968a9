// The only service through which the user reaches an agent: prompts, stops, answers to permission requests, the choice
// of model and permission mode, and commands. It keeps track of the running turns.
import type { MainEvent, MainEventOf } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import { isTerminalError, RemoteWorkspaceSuspendedError } from '@/main/core/remoteSessionErrors';
import { settledWithin } from '@/main/core/withDeadline';
import { describeElicitation } from '@/main/orchestration/elicitationForm';
import { remoteErrorKind } from '@/main/remote/sessions/sessionConnection';
import type { SessionStartResult } from '@/main/sessionProvider/handler/handlerTypes';
import type { ElicitationReply, PendingElicitation } from '@/main/sessionProvider/types';
import type { PermissionOptionKind } from '@/shared/acp/protocol';
import type { MessageInput, SendContext, SendOutcome, SessionConfig } from '@/shared/types/message';
import { toolCallFields } from '@/shared/types/toolCall';
import type { UserChatMessage } from '@/shared/types/transcript';
import type { PermissionMode, Session } from '@/shared/types/session';
import { AgentRunStreamer } from './agentRunStreamer';
import type { MessageSenderDeps, SendFlowHost } from './collaborators';
import { runCommand } from './commandFlow';
import { PendingSends } from './pendingSends';
import { requestHandler, sendTurn } from './sendFlow';
import { sessionStartRequest } from './sessionBinding';
import { persistRunningTurn, withPendingMessages } from './sessionCommits';
import { SessionSettings } from './sessionSettings';
import { Steers } from './steers';

const log = createLogger('messageSender');

/** How long a stop waits for steers that the agent has not answered yet. */
export const STEER_SETTLE_TIMEOUT_MS = 500;

/** If the user stops a send before its turn has begun, the stop waits this long for the send to end. */
const STOPPED_START_TIMEOUT_MS = 2000;

const questionEvent = (sessionId: string, { requestId, params }: PendingElicitation) =>
  describeElicitation(requestId, sessionId, params);

export class MessageSender {
  private readonly pendingSends = new PendingSends();
  private readonly settings: SessionSettings;
  readonly steers: Steers;
  private readonly agentRuns: AgentRunStreamer;
  private readonly sendFlowHost: SendFlowHost;

  constructor(private readonly deps: MessageSenderDeps) {
    const { acpHandler, sessionCallbackDispatcher } = deps;
    const { pendingSends } = this;
    const settings = new SessionSettings(deps, pendingSends);
    const steers = new Steers(deps, {
      isStreaming: (id) => this.isStreaming(id),
      turnOf: (id) => pendingSends.turnOf(id),
    });
    sessionCallbackDispatcher.setSteerReceiver(steers);
    sessionCallbackDispatcher.onRequestsCancelled((id) => {
      if (!acpHandler.isWaitingForUser(id)) void deps.sessionStatusPolicy.promptWithdrawn(id);
    });
    const agentRuns = new AgentRunStreamer({ ...deps, steers, pendingSends });
    sessionCallbackDispatcher.setRunBoundary(agentRuns);
    acpHandler.setSessionStreamFactory((id, acpSessionId) => agentRuns.buildSessionCallbacks(id, acpSessionId));
    acpHandler.setRemoteRequestHandlerFactory((id) => requestHandler(deps, id));
    this.agentRuns = agentRuns;
    this.steers = steers;
    this.settings = settings;
    this.sendFlowHost = { deps, pendingSends, settings, steers, agentRuns };
  }

  // ---- Current activity

  /** The sessions with a turn whose start was announced to the page, but whose end was not. */
  get streamingSessionIds(): string[] {
    const turns = this.pendingSends.all.filter(({ isAnnounced }) => isAnnounced).map(({ sessionId }) => sessionId);
    return [...new Set([...turns, ...this.agentRuns.streamingSessionIds])];
  }

  /** The sessions for which `isBusy` is true. */
  get busySessionIds(): string[] {
    const sends = this.pendingSends.all.map(({ sessionId }) => sessionId);
    return [...new Set([...sends, ...this.agentRuns.streamingSessionIds])];
  }

  isOpen(sessionId: string): boolean {
    return this.deps.acpHandler.getSessionState(sessionId) !== null;
  }

  /** Returns the prompt that the session is sending or working on. */
  pendingPrompt(sessionId: string): UserChatMessage | undefined {
    return this.pendingSends.get(sessionId)?.prompt;
  }

  /** Whether a turn is running, with or without a prompt. */
  isStreaming(sessionId: string): boolean {
    return this.pendingSends.turnOf(sessionId) !== undefined || this.agentRuns.isStreaming(sessionId);
  }

  /** Like `isStreaming`, but also true for a send that has not reached the agent yet. */
  isBusy(sessionId: string): boolean {
    return this.busySessionIds.includes(sessionId);
  }

  /** True from the moment the page is notified of a turn's start until its end is fully recorded. */
  hasActiveTurnActivity(sessionId: string): boolean {
    return this.streamingSessionIds.includes(sessionId);
  }

  /** Returns the events that show the pending permission requests again, oldest first: those of one session, or all. */
  getPendingApprovalMessages(sessionId?: string): MainEventOf<'requestApproval'>[] {
    return this.deps.acpHandler
      .getPendingApprovals()
      .flatMap((request) => (request.sessionId === null ? [] : [{ ...request, sessionId: request.sessionId }]))
      .filter((request) => sessionId === undefined || request.sessionId === sessionId);
  }

  /** Returns the session with the prompt that it is sending or working on, and with the reply so far. */
  withRunningTurn(session: Session): Session {
    return withPendingMessages(this.agentRuns.withReply(session), this.pendingSends.get(session.id));
  }

  /** Returns what the user has just chosen for the session. */
  latestChoices(sessionId: string): Partial<SessionConfig> {
    return this.settings.latestChoices(sessionId);
  }

  /** Returns the events that show the unfinished tool calls of the running turn again. */
  getOpenToolCallMessages(sessionId: string): MainEventOf<'toolCall' | 'toolCallUpdate'>[] {
    const waiting = new Set(this.getPendingApprovalMessages(sessionId).map(({ toolCallId }) => toolCallId));
    const segments = this.pendingSends.turnOf(sessionId)?.pendingSegments ?? this.agentRuns.calls(sessionId);
    return segments.flatMap((segment) => {
      if (segment.type !== 'tool' || segment.name === 'think' || segment.success !== undefined) return [];
      const { diffs, ...call } = toolCallFields(segment);
      const toolCallId = segment.id;
      const status = waiting.has(toolCallId) ? 'pending' : 'in_progress';
      const announced = { type: 'toolCall', sessionId, toolCallId, status, ...call } as const;
      return diffs ? [announced, { type: 'toolCallUpdate', sessionId, toolCallId, diffs }] : [announced];
    });
  }

  /** Returns the events that show the agent's pending questions again. */
  getPendingElicitationMessages(sessionId: string): MainEventOf<'elicitationRequest'>[] {
    const questions = this.deps.acpHandler.getPendingElicitations(sessionId);
    return questions.map((question) => questionEvent(sessionId, question));
  }

  /** Returns the events that show the pending requests of all subagents again, each after the subagent's title. */
  getPendingSubagentMessages(): MainEvent[] {
    const { acpHandler } = this.deps;
    const requests = [
      ...this.getPendingApprovalMessages(),
      ...acpHandler.getPendingSubagentElicitations().map((question) => questionEvent(question.sessionId, question)),
    ];
    return requests.flatMap((request): MainEvent[] => {
      const { sessionId, subagentSessionId } = request;
      if (!sessionId || !subagentSessionId) return [];
      const update = { sessionId: subagentSessionId, title: acpHandler.getSubagentTitle(subagentSessionId) };
      return [{ type: 'subagentUpdate', sessionId, update }, request];
    });
  }

  /** Tells the page which models and permission modes the agent offers in this folder. */
  async bootstrapCapabilities(cwd: string): Promise<void> {
    const { models, permissionModes } = await this.deps.acpHandler.getProviderCapabilities(cwd);
    this.deps.pageMessenger.globalCapabilities(models, permissionModes);
  }

  // ---- Connections to remote workspaces

  /**
   * Connects a remote session to its agent, which may still be working on a prompt from before the application's last
   * exit. Does nothing if the session is already connected, or has no conversation yet. A suspended workspace is only
   * resumed if `isRequested` is true. Returns whether it failed for a reason that may disappear by itself.
   */
  async connect(session: Session, isRequested: boolean): Promise<boolean> {
    const { acpHandler } = this.deps;
    // A prompt that is being sent already connects the session.
    if (this.isBusy(session.id) && !this.isStreaming(session.id)) return false;
    const { id: sessionId, acpSessionId } = session;
    const request = { cwd: '', sessionId, acpSessionId, applyMemoryDefault: false, isRequested };
    if ((await acpHandler.resolveSessionStartDecision(request)).kind !== 'parked') return false;
    const result = await acpHandler.ensureSession(request);
    const refusal = result.kind === 'remote' ? result.refusal : undefined;
    // Otherwise, the agent may still be working.
    if (!refusal || remoteErrorKind(refusal) === 'remote_dead') this.steers.recover(session);
    // The next prompt sets the model.
    await this.settings.passOn('permissionMode', session.id);
    return refusal !== undefined && !isTerminalError(refusal) && !(refusal instanceof RemoteWorkspaceSuspendedError);
  }

  /**
   * Called for each new connection. The user may have changed these while there was none. Does nothing for a session's
   * first connection, because the session isn't bound yet.
   */
  async connected(sessionId: string): Promise<void> {
    await this.settings.passOn('permissionMode', sessionId);
    await this.settings.passOn('modelId', sessionId);
  }

  // ---- Prompts

  /**
   * Sends a prompt and resolves when its turn has ended, which may take many minutes. Refused while the session is
   * busy. A session without a folder gets the context's folder, or the one that `resolveCwd` finds.
   */
  send(
    message: MessageInput,
    context: SendContext,
    sessionId: string,
    resolveCwd: (session: Session) => Promise<string> = async () => context.cwd.trim(),
  ): Promise<SendOutcome> {
    return sendTurn(this.sendFlowHost, { message, context, sessionId, resolveCwd });
  }

  /** Opens the session's conversation in its agent, for an operation that isn't a prompt. */
  async open(session: Session, cwd: string): Promise<SessionStartResult> {
    const result = await this.deps.acpHandler.ensureSession(await sessionStartRequest(this.deps, session, cwd));
    // The agent may continue by itself, and doesn't know what the user has chosen while it didn't have the session open.
    await this.settings.restore(session.id);
    return result;
  }

  /** Runs a slash command in the session on the screen, without showing any of its output. Never fails. */
  sendCommand(command: string, args: string, fallbackCwd: string): Promise<void> {
    return runCommand(this.deps, (id) => this.isBusy(id), this.settings, { command, args, fallbackCwd });
  }

  /** Stops the session's turn, even if it is still starting. Resolves when the agent has been asked to stop. */
  async abortSession(sessionId: string): Promise<void> {
    const send = this.pendingSends.get(sessionId);
    const turn = send?.turn;
    if (!turn) {
      send?.abort.abort();
      if (this.agentRuns.isStreaming(sessionId)) await this.agentRuns.cancel(sessionId);
      else if (send) await settledWithin(STOPPED_START_TIMEOUT_MS, send.ended);
      else log.warn({ sessionId }, 'abortSession: no stream context (no-op)');
      return;
    }
    if (send.abort.signal.aborted) {
      log.info({ sessionId }, 'abortSession: already cancelling (no-op)');
      return;
    }
    log.info({ sessionId }, 'abortSession: graceful cancel');
    send.abort.abort();
    const { acpHandler, pageMessenger } = this.deps;
    await this.steers.awaitSteersSettled(sessionId, STEER_SETTLE_TIMEOUT_MS);
    // If the turn has ended in the meantime, a cancel would stop the next one.
    if (!send.turn) return;

    pageMessenger.streamCancelling(sessionId, this.steers.takeBack(sessionId));
    await acpHandler.cancelTurn(turn.acpSessionId);
  }

  /**
   * Saves what the running turns have streamed so far, for example before the application exits. With `quitting`, tool
   * calls that are still running are stored as failed.
   */
  async saveStreamContexts(quitting = false): Promise<void> {
    const turns = this.pendingSends.all.flatMap(({ turn }) => turn ?? []);
    await Promise.all(
      turns.map((turn) => persistRunningTurn(this.deps.sessionStore, turn, quitting ? 'interrupted' : undefined)),
    );
  }

  // ---- Requests from the agent to the user. Answers to a request that is no longer pending are ignored.

  resolveApproval(approvalId: string, kind: PermissionOptionKind, optionId?: string): void {
    const sessionId = this.deps.acpHandler.resolveApproval(approvalId, kind, optionId);
    if (sessionId !== null) this.promptAnswered(sessionId);
  }

  resolveElicitation(requestId: string, reply: ElicitationReply): void {
    const sessionId = this.deps.acpHandler.resolveElicitation(requestId, reply);
    if (sessionId !== null) this.promptAnswered(sessionId);
  }

  /** The session's status stays "waiting for the user" until the last request is answered. */
  private promptAnswered(sessionId: string): void {
    const { acpHandler, sessionStatusPolicy } = this.deps;
    if (acpHandler.isWaitingForUser(sessionId)) return;
    if (this.isStreaming(sessionId)) void sessionStatusPolicy.promptAnswered(sessionId);
    else void sessionStatusPolicy.promptAnsweredBetweenTurns(sessionId);
  }

  // ---- Model and permission mode. They also apply to the running turn.

  setModel(modelId: string, sessionId: string): Promise<void> {
    return this.settings.choose('modelId', modelId, sessionId);
  }

  setPermissionMode(permissionMode: PermissionMode, sessionId: string): Promise<void> {
    return this.settings.choose('permissionMode', permissionMode, sessionId);
  }
}
