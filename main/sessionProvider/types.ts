// Types shared by the protocol client, the session orchestration and the connection to the agent. A session id here is
// the agent's (ACP) id unless the name says otherwise.
import type {
  AgentCapabilities,
  AuthMethod,
  ContentBlock,
  InitializeRequest,
  InitializeResponse,
  LoadSessionRequest,
  LoadSessionResponse,
  McpServer,
  NewSessionRequest,
  NewSessionResponse,
  PermissionOption,
  PlanEntry,
  PromptRequest,
  PromptResponse,
  RequestPermissionOutcome,
  SessionConfigOption,
  SetSessionConfigOptionResponse,
} from '@agentclientprotocol/sdk';
import type { ProcessMemory } from '@/main/core/diagnostics/memory/harnessMemory';
import type { GeneratedArtifact, ModelAttribution } from '@/shared/acp/content';
import type { StopReason, ToolCallStatus } from '@/shared/acp/protocol';
import type {
  AuthStatusInfo,
  CompactAbortResult,
  CompactResult,
  ImportApplyResult,
  ImportDiscovery,
  ImportSelection,
  ListResourcesResult,
  PathTrustDecision,
  PathTrustInfo,
  ProbeMcpServerResult,
  SsoAwaitResult,
  SsoBeginResult,
  SsoCredential,
  SsoSelectOrgResult,
  SteerResult,
  SubmitFeedbackResult,
} from '@/shared/acp/results';
import type { SubagentAssociation, SubagentDirectedMessage, SubagentNotification } from '@/shared/acp/subagents';
import type { FeedbackParams } from '@/shared/acp/vendor';
import type { AvailableCommand, ModelInfo } from '@/shared/types/capabilities';
import type { ToolCall } from '@/shared/types/toolCall';
import type { TodoItem } from '@/shared/types/transcript';
import type { TurnError } from '@/shared/types/turnError';

export type JsonRecord = Record<string, unknown>;

// ---- one connection

export interface ConfigOptionChange {
  configId: string;
  value: string | boolean;
}

export interface SetConfigOptionParams extends ConfigOptionChange {
  sessionId: string;
}

/** Requests that the client can send to the agent over one open connection. */
export interface AcpConnection {
  /** Fires when the connection closes, whatever the reason. */
  readonly signal: AbortSignal;
  initialize(params: InitializeRequest): Promise<InitializeResponse>;
  authenticate(params: { methodId: string }): Promise<unknown>;
  logout(params: JsonRecord): Promise<unknown>;
  newSession(params: NewSessionRequest): Promise<NewSessionResponse>;
  loadSession(params: LoadSessionRequest): Promise<LoadSessionResponse>;
  closeSession(params: { sessionId: string }): Promise<unknown>;
  prompt(params: PromptRequest): Promise<PromptResponse>;
  cancel(params: { sessionId: string }): Promise<void>;
  setSessionConfigOption(params: SetConfigOptionParams): Promise<SetSessionConfigOptionResponse>;
  extMethod(method: string, params: JsonRecord): Promise<unknown>;
}

/** Reports the progress of the agent process's startup. */
export interface CliStatus {
  type: 'cliStatus';
  state: 'starting' | 'retrying' | 'ready' | 'failed';
  attempt?: number;
  message?: string;
}

export interface HarnessProcessInfo {
  running: boolean;
  pid?: number;
  /** The latest measurement. */
  memory: ProcessMemory | null;
}

// ---- the stream of a turn

/** A tool call, or an update to one. Only updates may omit the name and the arguments. */
export interface ToolCallParams extends Partial<ToolCall> {
  status?: ToolCallStatus;
  /** Only in updates. */
  rawOutput?: unknown;
}

/** Receives the stream of one turn, or of one session between its turns. Callbacks that are absent are skipped. */
export interface StreamCallbacks {
  onUserToken?(text: string, messageId?: string): void;
  onToken?(text: string, messageId: string, attribution?: ModelAttribution): void;
  onThinkToken?(text: string, messageId: string): void;
  onArtifact?(artifact: GeneratedArtifact, messageId?: string): void;
  onToolCall?(toolCallId: string, params: ToolCallParams): void;
  onToolCallUpdate?(toolCallId: string, params: ToolCallParams): void;
  /** Nothing shows plans, but like all other work of the agent, they keep a turn from ending. */
  onPlan?(entries: PlanEntry[]): void;
  onDone?(stopReason: StopReason): void;
  onError?(text: string, detail?: string, turnError?: TurnError): void;
  onAuthRequired?(message: string): void;
}

// ---- events of a connection's sessions

/** A `session/update` notification that was validated against the schema of its type. */
export type SessionNotification = SubagentNotification;

export interface SubagentReplayCommit {
  updates: SubagentAssociation[];
  notifications: SessionNotification[];
  directedMessages: SubagentDirectedMessage[];
}

export interface ElicitationParams {
  message: string;
  /** The requested form schema. */
  schema: JsonRecord;
  toolCallId?: string;
  subagentSessionId?: string;
}

/** A question that is waiting for the user's answer. */
export interface PendingElicitation {
  requestId: string;
  params: ElicitationParams;
  /** The turn that asked the question has ended. */
  stale?: boolean;
}

export interface ElicitationReply {
  value?: string | boolean;
  cancelled: boolean;
}

/**
 * Receives everything that a connection to an agent reports besides the stream of a turn. `parent` is the id of the
 * top-level session: the session itself or, for a subagent, its parent. `source` is the abort signal of the connection,
 * which distinguishes the events of one connection from those of another.
 */
export interface SessionCallbacks {
  onSessionTitle(sessionId: string, title: string): void;
  onAvailableCommands(sessionId: string, commands: AvailableCommand[]): void;
  onConfigOptionUpdate(sessionId: string, configOptions: SessionConfigOption[], modelThinkingSupported?: boolean): void;
  onUsageUpdate(sessionId: string, usage: { used: number; size: number }): void;
  onTodosUpdate(sessionId: string, todos: TodoItem[]): void;
  onSubagentUpdate(parent: string, update: SubagentAssociation, source?: AbortSignal): void;
  onSubagentNotification(parent: string, notification: SessionNotification, source?: AbortSignal): void;
  onSubagentReplayStarted?(parent: string, replayAttempt: number, source?: AbortSignal): void;
  onSubagentReplayCommitted?(
    parent: string,
    commit: SubagentReplayCommit,
    replayAttempt: number,
    source?: AbortSignal,
  ): void;
  onSubagentReplayRolledBack?(parent: string, replayAttempt: number, source?: AbortSignal): void;
  onSubagentReplayAbandoned?(parent: string, replayAttempt: number): void;
  /** `hostSessionId` is the application's id, and is passed only if the session was closed. */
  onSubagentDisconnected(parent: string, hostSessionId?: string): void;
  onElicitation(requestId: string, parent: string, params: ElicitationParams): void;
  onElicitationCancelled(parent: string, requestId: string, subagentSessionId?: string): void;
  onPermissionRequestsCancelled?(parent: string, toolCallIds: string[], subagentSessionId?: string): void;
  /** Whether the agent hasn't picked up a steer with this text yet. */
  isWaitingSteer(sessionId: string, text: string): boolean;
  onExtNotification(parent: string, method: string, params: JsonRecord): void;
  onCliStatus?(status: CliStatus): void;
  /** `AcpHandler` adds this callback for the local agent. */
  onReadiness?(ready: boolean): void;
  /** `AcpHandler` adds this callback for the local agent. `sessionIds` are the sessions that used the connection. */
  onConnectionLost?(sessionIds: string[]): void;
}

/** One bound session. */
export interface SessionState {
  acpSessionId: string;
  permissionMode: string | null;
  modelId: string | null;
  availableModels: ModelInfo[];
  configOptions: SessionConfigOption[];
  /** The application's session id; null for a discovery session. */
  id: string | null;
  cwd: string;
}

// ---- requests from the agent to the client

/** The tool call of a permission request, as received. */
export interface PermissionToolCall extends JsonRecord {
  toolCallId: string;
  title?: string | null;
  kind?: string | null;
  rawInput?: unknown;
  content?: unknown[] | null;
}

export interface CancelledPermissions {
  toolCallIds: string[];
  /** The cancelled tool calls that link to a subagent's session, by that session's id. */
  childToolCallIds: Map<string, string[]>;
}

export interface TerminalExit {
  exitCode: number | null;
  signal?: string | null;
}

type MaybePromise<T> = T | Promise<T>;

/** Answers the agent's requests for one session during one turn. */
export interface AcpRequestHandler {
  onPermissionRequest(
    sessionId: string,
    toolCall: PermissionToolCall,
    options: PermissionOption[],
    presentationSessionId?: string,
  ): Promise<RequestPermissionOutcome>;
  /** Cancels all of the session's requests, or only those for one tool call. */
  cancelPermissionRequests(sessionId: string, toolCallId?: string): CancelledPermissions;
  onReadFile(sessionId: string, path: string, line?: number, limit?: number): MaybePromise<{ content: string }>;
  onWriteFile(sessionId: string, path: string, content: string): MaybePromise<unknown>;
  onTerminalCreate(
    sessionId: string,
    command: string,
    args: string[],
    env: { name: string; value: string }[],
    cwd?: string,
    outputByteLimit?: number,
  ): MaybePromise<{ terminalId: string }>;
  onTerminalOutput(
    sessionId: string,
    terminalId: string,
  ): MaybePromise<{ output: string; truncated: boolean; exitStatus?: TerminalExit }>;
  onTerminalWaitForExit(sessionId: string, terminalId: string): MaybePromise<TerminalExit>;
  onTerminalKill(sessionId: string, terminalId: string): MaybePromise<unknown>;
  onTerminalRelease(sessionId: string, terminalId: string): MaybePromise<unknown>;
}

// ---- vendor operations

export interface MemoryStatus extends JsonRecord {
  supported: boolean;
  canToggle: boolean;
  featureEnabled: boolean;
  sessionOverride: boolean | null;
  sessionActive: boolean;
  stores: unknown[];
}

export interface SetMemoryEnabledResult extends JsonRecord {
  supported: boolean;
  sessionId: string;
  enabled: boolean;
}

export interface ModelThinkingResult {
  configOptions: SessionConfigOption[];
}

// ---- providers

export interface SubagentContext {
  parentSessionId: string;
  cwd?: string;
  title?: string;
}

export interface OpenSessionOptions {
  mcpServers?: McpServer[];
  appendSystemPrompt?: string;
}

/** The operations that every session's provider offers, whether its agent is local or in a remote workspace. */
export interface SessionProvider {
  readonly isRunning: boolean;
  readonly agentCapabilities: AgentCapabilities | null;
  sendMessage(sessionId: string, contentBlocks: ContentBlock[], callbacks: StreamCallbacks): Promise<void>;
  cancel(sessionId: string): Promise<void>;
  /** Whether the user has stopped the session's turn, but the agent may not have noticed it yet. */
  isStopped(sessionId: string): boolean;
  setSessionConfigOption(params: SetConfigOptionParams): Promise<SetSessionConfigOptionResponse | undefined>;
  setRequestHandler(sessionId: string, handler: AcpRequestHandler | null): void;
  attachSessionStream(sessionId: string, callbacks: StreamCallbacks): void;
  getSubagentContext(childSessionId: string): SubagentContext | undefined;
  nextSubagentReplayAttempt(parentSessionId: string): number;
  discardPendingSubagentReplay(parentSessionId: string, replayAttempt: number): void;
  /** Returns the open questions of a session and its subagents, or those of every session if no id is given. */
  getPendingElicitations(sessionId?: string): PendingElicitation[];
  /** Returns the session that asked the question, or null if no question with this id is open. */
  resolveElicitation(requestId: string, reply: ElicitationReply): string | null;
  releaseSessionRequests(sessionId: string): void;
  ingestTodoToolCall(sessionId: string, toolName: string, rawOutput: unknown): void;
  steer(sessionId: string, prompt: string): Promise<SteerResult>;
  /** Makes the agent drop the steers that it hasn't picked up. Call this only while it isn't working. */
  forgetSteers(sessionId: string): void;
  compact(sessionId: string, instructions?: string): Promise<CompactResult>;
  abortCompaction(sessionId: string): Promise<CompactAbortResult>;
  /** Called when the agent has finished the compaction but could not report it. */
  endCompaction(sessionId: string): void;
  getMemoryStatus(sessionId: string): Promise<MemoryStatus>;
  setMemoryEnabled(sessionId: string, enabled: boolean): Promise<SetMemoryEnabledResult>;
  submitFeedback(
    sessionId: string,
    sentiment: FeedbackParams['sentiment'],
    reason?: string,
  ): Promise<SubmitFeedbackResult>;
  setSessionTitle(sessionId: string, title: string): Promise<void>;
  /** Returns undefined if the agent doesn't support model thinking. */
  readModelThinking(sessionId: string): Promise<ModelThinkingResult | undefined>;
  setModelThinking(sessionId: string, modelId: string, value: string): Promise<ModelThinkingResult | undefined>;
}

/** The connection of one session to its agent in a remote workspace. It outlives the individual network connections. */
export interface RemoteSessionProvider extends SessionProvider {
  /** The texts of all prompts and steers in the conversation. */
  readonly prompts: readonly string[];
  /** Called when the session is closed: drops its open requests and stops delivering its events. */
  detachSession(sessionId: string): void;
}

/** One local agent process and its connection. The process starts when it is first needed, and again after a crash. */
export interface LocalSessionProvider extends SessionProvider {
  readonly authMethods: AuthMethod[];
  isReady(): boolean;
  hasActiveWork(): boolean;
  getProcessInfo(): HarnessProcessInfo;
  ensureInitialized(): Promise<void>;
  newSession(cwd: string, options?: OpenSessionOptions): Promise<NewSessionResponse>;
  loadSession(
    sessionId: string,
    cwd: string,
    options?: OpenSessionOptions,
    replayAttempt?: number,
  ): Promise<LoadSessionResponse>;
  closeSession(sessionId: string): Promise<void>;
  /** Call this before stopping the agent: removes its subagents' questions and marks the subagents as ended. */
  disconnectSubagents(): void;
  /** Returns true if the process has exited, false if it is still running. */
  dispose(): Promise<boolean>;
  authenticate(methodId?: string): Promise<void>;
  cancelAuthenticate(): void;
  logout(): Promise<void>;
  getAuthStatus(): Promise<AuthStatusInfo>;
  ssoBegin(region?: string): Promise<SsoBeginResult>;
  ssoAwait(requestId: string): Promise<SsoAwaitResult>;
  ssoSelectOrg(requestId: string, orgId: string): Promise<SsoSelectOrgResult>;
  ssoCancel(requestId: string): Promise<void>;
  getSsoCredential(): Promise<SsoCredential>;
  setOnboardingFlag(seenAt: string): Promise<void>;
  importDiscover(): Promise<ImportDiscovery>;
  importApply(selection: ImportSelection): Promise<ImportApplyResult>;
  getPathTrust(path: string): Promise<PathTrustInfo>;
  setPathTrust(path: string, decision: PathTrustDecision): Promise<PathTrustInfo>;
  /** Unless `skipAuth` is true, the agent may start the server's sign-in. */
  probeMcpServer(server: JsonRecord, serverName: string, skipAuth?: boolean): Promise<ProbeMcpServerResult>;
  listResources(): Promise<ListResourcesResult>;
}

/** The part of the desktop configuration that a provider needs. */
export interface HarnessConfig {
  vexel: { executablePath: string; env?: Record<string, string> };
}

export interface LocalProviderOptions {
  /** The folder of the skills that the user added in the application. It is created before each start. */
  userSkillsDir: string;
}
