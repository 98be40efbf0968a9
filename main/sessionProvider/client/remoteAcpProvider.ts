// The client of one session in a remote workspace. It has no process: the code that connects to the workspace sets each
// new connection and removes the lost ones. The session's stream and request handlers outlive the connections.
import {
  type AgentCapabilities,
  type ClientApp,
  type ContentBlock,
  type PromptResponse,
  RequestError,
  type SessionConfigOption,
  type SetSessionConfigOptionResponse,
} from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import { RemoteSessionError } from '@/main/core/remoteSessionErrors';
import { unmatched } from '@/main/core/unmatched';
import { STEER_INJECTED, type SteerResult } from '@/shared/acp/results';
import {
  EXT_AGENT_ACTIVITY_NOTIFICATION,
  EXT_BACKGROUND_RUN_END_NOTIFICATION,
  EXT_BACKGROUND_RUN_START_NOTIFICATION,
} from '@/shared/acp/vendor';
import { TURN_CONTINUED_REASON } from '@/shared/constants/app';
import { extractTurnErrorData, isAgentBusyError } from '../turnErrors';
import type {
  AcpConnection,
  AcpRequestHandler,
  MemoryStatus,
  RemoteSessionProvider,
  SessionCallbacks,
  SessionState,
  SetConfigOptionParams,
  SetMemoryEnabledResult,
  StreamCallbacks,
} from '../types';
import { buildClient } from './clientRequests';
import { cancelSessionTreeRequests, type HeldUpdate, rejectElicitations } from './pendingRequests';
import { MEMORY_UNSUPPORTED_STATUS, ProviderBase } from './providerBase';
import { RemoteTurn } from './remoteTurn';
import { isStreaming } from './streamActivity';
import type { TurnCompleteTracker } from './turnCompleteTracker';

const log = createLogger('remoteWorkspaces.remoteAcpProvider');

const RUN_ENDED = 'the remote session ended';
const NOT_DELIVERED = 'The connection was lost before the agent had received your message.';
/** Shown while the application reconnects. */
const KEEPS_WORKING = 'Agents in remote workspaces keep working without a connection.';

/** What a request to load the conversation again needs. */
type LoadedConversation = Pick<SessionState, 'acpSessionId' | 'cwd'>;

export class RemoteAcpProvider extends ProviderBase implements RemoteSessionProvider {
  /** The handlers of the agent's requests and notifications, for each new connection. */
  readonly client: ClientApp = buildClient(this.deps);
  connection: AcpConnection | null = null;
  /** The capabilities of the agent at the other end of the current connection. */
  agentCapabilities: AgentCapabilities | null = null;
  /**
   * The user's latest stop, until the agent is known to have received it. If the connection was already dead, the turn
   * is cancelled again over the next connection.
   */
  private stop: { sentOver: AcpConnection | null } | undefined;
  /** The latest prompt whose connection was lost before the agent's response. No other connection receives that. */
  private unanswered: TurnCompleteTracker | undefined;
  /** The texts of all prompts and steers in the conversation. */
  prompts: string[] = [];
  /** The `prompts` when the connection was lost. */
  private knownPrompts: string[] = [];
  /** True if a turn was running when the conversation was loaded, and isn't shown yet. */
  private isMidTurn = false;
  readonly remoteTurn = new RemoteTurn(
    () => this.isAgentIdle(),
    () => this.reportRunEnd(),
  );
  /** The conversation that the current connection has loaded. */
  private conversation: LoadedConversation | undefined;
  private markAttached = () => {};

  constructor(callbacks: SessionCallbacks) {
    super('remoteAcpProvider', callbacks);
    // An agent that is already working may ask for permission as soon as it is connected.
    this.deps.whenAttached = new Promise((resolve) => (this.markAttached = resolve));
  }

  // ---- The connection

  /** Sets the connection when it is ready, or null when it was lost. */
  setConnection(connection: AcpConnection | null, agentCapabilities: AgentCapabilities | null = null): void {
    this.agentCapabilities = agentCapabilities;
    if (!connection) this.releaseRequests();
    if (connection === this.connection) return;
    if (!connection) this.knownPrompts = this.prompts;
    this.connection = connection;
    this.reportLink();
  }

  /**
   * Tells the page whether the session is reconnecting. If it is, the page shows the message while the agent is working.
   * Null means that it isn't.
   */
  reportLink(errorMessage = this.connection ? null : KEEPS_WORKING): void {
    if (!this.conversation) return;
    const { acpSessionId: sessionId } = this.conversation;
    const activity = errorMessage === null ? { kind: 'auto_retry_end' } : { kind: 'auto_retry_start', errorMessage };
    this.deps.callbacks.onExtNotification(sessionId, EXT_AGENT_ACTIVITY_NOTIFICATION, { sessionId, ...activity });
  }

  /** Called when a connection has closed. Ignored if another one has already replaced it. */
  clearConnectionIfCurrent(connection: AcpConnection): void {
    if (this.connection === connection) this.setConnection(null);
  }

  requireConnection(): AcpConnection {
    if (this.connection) return this.connection;
    const cause = new Error('the remote ACP connection is not active');
    throw new RemoteSessionError('the remote session is not connected — retry when it reconnects', cause);
  }

  protected override isLinkLost(): boolean {
    return this.connection?.signal.aborted !== false;
  }

  /** Requests can't be answered after their connection was lost. The agent repeats them over the next connection. */
  private releaseRequests(): void {
    this.disconnectSubagents();
    this.deps.subagents.clear();
    rejectElicitations(this.deps, new Error(RUN_ENDED));
  }

  /** Called when no further connection to the running agent will follow. `error` says why. */
  releaseAll(error: Error): void {
    this.releaseRequests();
    this.reportLink(null);
    for (const prompt of this.trackersBySession.values()) prompt.end(error);
    this.deps.requestHandlersBySession.clear();
    this.reportRunEnd('error');
    for (const id of this.compactions.sessionIds) this.compactions.end(id, { errorMessage: error.message });
  }

  // ---- Turns that have lost their connection, and unprompted ones

  /**
   * Call this for each new connection. Compares the history that it has loaded with what was known before. `isRunning`
   * is what the agent reported at that time.
   */
  continueTurn(conversation: LoadedConversation, isRunning: boolean): void {
    const { acpSessionId: sessionId } = conversation;
    this.conversation = conversation;
    const { prompts, knownPrompts } = this;
    const missing = unmatched(knownPrompts, prompts);
    const added = unmatched(prompts, knownPrompts);
    // A prompt can also be missing because the agent has replaced its text, or because it consists of images.
    const isShorter = missing.filter((text) => text !== '').length > added.length;
    const isLastMissing = missing.at(-1) === knownPrompts.at(-1);
    if (isLastMissing && (isShorter || !isRunning) && !this.unanswered?.hasUpdates)
      this.endUnanswered(Object.assign(new Error(NOT_DELIVERED), { data: { kind: 'stream_interrupted' } }));
    if (this.stop && !this.unanswered) {
      // An idle agent also needs it, to forget the steers that it hasn't picked up.
      this.repeatStop(this.requireConnection(), sessionId);
      if (isRunning) return;
    }
    this.stop = undefined;
    const stream = this.deps.streamRouter.lookup(sessionId);
    this.isMidTurn = isRunning && !stream;
    if (!stream) return;
    // The agent has picked these steers up in the meantime. `follow` adds them again.
    this.prompts = unmatched(prompts, added);
    for (const text of added) stream.onUserToken?.(text);
    if (!isRunning) this.reportRunEnd();
    else if (this.unanswered) this.remoteTurn.resume(stream);
    else this.showTurn(sessionId);
  }

  /**
   * Sends the user's stop over a new connection if the agent may have missed it. Does nothing if the agent may be working
   * on a later prompt.
   */
  repeatStop(connection: AcpConnection, sessionId: string): void {
    const { stop } = this;
    if (!stop || this.unanswered) return;
    // The agent repeats its open requests after the history.
    this.runsStoppedAt.set(sessionId, Date.now());
    if (stop.sentOver === connection) return;
    stop.sentOver = connection;
    connection.cancel({ sessionId }).catch((error: unknown) => log.warn('could not repeat the stop', error));
  }

  protected override beginRun(sessionId: string): void {
    this.endEarlierWork();
    super.beginRun(sessionId);
  }

  protected override runEnded(sessionId: string): void {
    this.endEarlierWork();
    this.remoteTurn.forget();
    super.runEnded(sessionId);
  }

  /** The agent does one thing at a time, so this also shows that it has finished an earlier prompt. */
  private endEarlierWork(): void {
    this.stop = undefined;
    this.endUnanswered({ stopReason: 'end_turn' });
  }

  private endUnanswered(outcome: PromptResponse | Error): void {
    this.unanswered?.end(outcome);
    this.unanswered = undefined;
  }

  private showTurn(sessionId: string): void {
    const { streamRouter, callbacks } = this.deps;
    this.isMidTurn = false;
    streamRouter.completePromptBag(sessionId);
    const reason = TURN_CONTINUED_REASON;
    callbacks.onExtNotification(sessionId, EXT_BACKGROUND_RUN_START_NOTIFICATION, { sessionId, reason });
    this.remoteTurn.resume(streamRouter.lookup(sessionId));
  }

  /**
   * Without the flag for a running turn, the agent refuses to load a conversation in which it is working. If it isn't
   * working, it repeats the history, which the page already shows.
   */
  private async isAgentIdle(): Promise<boolean> {
    const { connection, conversation } = this;
    if (!connection || !conversation) return false;
    const { acpSessionId: sessionId, cwd } = conversation;
    const held: HeldUpdate[] = [];
    this.deps.heldUpdates = held;
    try {
      const { configOptions } = await connection.loadSession({ sessionId, cwd, mcpServers: [] });
      this.deps.heldUpdates = undefined;
      // The history begins with a prompt. What came before it is new: the agent sent it before it received the request.
      // That can include steers, which look like prompts.
      for (const { prompt, deliver } of held) {
        if (prompt !== undefined && !this.deps.callbacks.isWaitingSteer(sessionId, prompt)) break;
        deliver();
      }
      if (configOptions) this.publishConfigOptions(sessionId, configOptions);
      return true;
    } catch (error) {
      this.deps.heldUpdates = undefined;
      // After any other error, the connection is gone, and the next one loads the conversation again.
      if (error instanceof RequestError) for (const { deliver } of held) deliver();
      return false;
    }
  }

  /** Call this when the agent has finished whatever it was doing, or when nobody can follow it any longer. */
  private reportRunEnd(stopReason = 'end_turn'): void {
    const sessionId = this.conversation?.acpSessionId;
    if (!sessionId) return;
    this.deps.callbacks.onExtNotification(sessionId, EXT_BACKGROUND_RUN_END_NOTIFICATION, { sessionId, stopReason });
  }

  /** Also notes the steers. The agent repeats each one when it picks it up. */
  private follow(callbacks: StreamCallbacks, hasPrompt?: boolean): StreamCallbacks {
    return {
      ...this.remoteTurn.follow(callbacks, hasPrompt),
      onUserToken: (text, messageId) => {
        this.prompts.push(text);
        callbacks.onUserToken?.(text, messageId);
      },
    };
  }

  override attachSessionStream(sessionId: string, callbacks: StreamCallbacks): void {
    super.attachSessionStream(sessionId, this.follow(callbacks));
    if (this.isMidTurn) this.showTurn(sessionId);
    // A page that was reloaded in the meantime doesn't know it.
    if (!this.connection) this.reportLink();
  }

  // ---- The session

  /** Runs `operation`, which loads the conversation. The agent's replay of the history isn't shown a second time. */
  runSubagentReplay<T>(
    parentSessionId: string,
    operation: () => Promise<T>,
    replayAttempt?: number,
    source?: AbortSignal,
  ): Promise<T> {
    const { subagentReplay, streamRouter } = this.deps;
    this.prompts = [];
    const history: StreamCallbacks = {
      ...this.remoteTurn.history,
      onUserToken: (text) => void this.prompts.push(text),
    };
    const load = () => streamRouter.divert(parentSessionId, history, operation);
    return subagentReplay.run(parentSessionId, load, replayAttempt, source);
  }

  /** Reports the options that the agent returned when the session was loaded again. */
  publishConfigOptions(sessionId: string, configOptions: SessionConfigOption[]): void {
    this.deps.callbacks.onConfigOptionUpdate(sessionId, configOptions);
  }

  async sendMessage(sessionId: string, contentBlocks: ContentBlock[], callbacks: StreamCallbacks): Promise<void> {
    const connection = this.requireConnection();
    this.remoteTurn.forget();
    const text = contentBlocks.flatMap((part) => (part.type === 'text' ? part.text : [])).join();
    this.prompts.push(text);
    let isRefused = false;
    const prompt: AcpConnection['prompt'] = async (params) => {
      const tracker = this.trackersBySession.get(sessionId);
      try {
        return await connection.prompt(params);
      } catch (error) {
        isRefused = isAgentBusyError(error);
        // Only a busy agent doesn't add the prompt to the conversation.
        if (isRefused) this.prompts = unmatched(this.prompts, [text]);
        const isLinkLost = connection.signal.aborted && extractTurnErrorData(error).kind === 'transport_failure';
        if (!isLinkLost || !tracker || tracker.wasDisposed) throw error;
        this.unanswered = tracker;
        return await tracker.ended;
      } finally {
        if (!connection.signal.aborted) this.stop = undefined;
      }
    };
    const turn = isStreaming(callbacks) ? this.follow(callbacks, true) : callbacks;
    await this.runPrompt({ ...connection, prompt }, { sessionId, contentBlocks, callbacks: turn });
    // The agent is still busy with something, for example because it takes long to stop. The user must be able to see
    // that, and to stop it.
    if (isRefused) this.showTurn(sessionId);
  }

  /** Returns `otherwise` if the connection is lost before the response. */
  private async unlessLost<T>(request: Promise<T>, otherwise: T): Promise<T> {
    const { connection } = this;
    try {
      return await request;
    } catch (error) {
      if (!connection?.signal.aborted) throw error;
      return otherwise;
    }
  }

  /** If the connection is lost, the agent may have accepted the steer. Its conversation will show it. */
  override steer(sessionId: string, prompt: string): Promise<SteerResult> {
    return this.unlessLost(super.steer(sessionId, prompt), { status: STEER_INJECTED });
  }

  override async cancel(sessionId: string): Promise<void> {
    this.stop = { sentOver: this.connection };
    this.remoteTurn.forget();
    const cancelled = super.cancel(sessionId);
    this.endUnanswered({ stopReason: 'cancelled' });
    await cancelled;
  }

  /** Without a connection, the choice isn't refused: the agent gets it over the next one. */
  override setSessionConfigOption(params: SetConfigOptionParams): Promise<SetSessionConfigOptionResponse | undefined> {
    return this.unlessLost(super.setSessionConfigOption(params), undefined);
  }

  /** A turn that continues without its prompt keeps its handler. */
  override setRequestHandler(sessionId: string, handler: AcpRequestHandler | null): void {
    if (handler || !this.remoteTurn.isFollowed) super.setRequestHandler(sessionId, handler);
    this.markAttached();
  }

  override detachSession(sessionId: string): void {
    cancelSessionTreeRequests(this.deps, sessionId);
    super.detachSession(sessionId);
  }

  async getMemoryStatus(): Promise<MemoryStatus> {
    return MEMORY_UNSUPPORTED_STATUS;
  }

  async setMemoryEnabled(sessionId: string, enabled: boolean): Promise<SetMemoryEnabledResult> {
    return { supported: false, sessionId, enabled };
  }
}
