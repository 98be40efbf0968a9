// The records through which the agent protocol client, the session orchestration and the
// harness connection meet. Session ids here are the harness's (ACP) ids unless a name says otherwise.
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

/** What can be asked of the harness over one open connection. */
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

/** Start-up of the harness process, told while it happens. */
export interface CliStatus {
  type: 'cliStatus';
  state: 'starting' | 'retrying' | 'ready' | 'failed';
  attempt?: number;
  message?: string;
}

export interface HarnessProcessInfo {
  running: boolean;
  pid?: number;
  /** As last measured. */
  memory: ProcessMemory | null;
}

// ---- what a turn streams

/** A tool call, or an update of one. Only an update lacks the name and the arguments. */
export interface ToolCallParams extends Partial<ToolCall> {
  status?: ToolCallStatus;
  /** Only in updates. */
  rawOutput?: unknown;
}

/** Receives what one turn, or one session between its turns, streams. Absent members are skipped. */
export interface StreamCallbacks {
  onUserToken?(text: string, messageId?: string): void;
  onToken?(text: string, messageId: string, attribution?: ModelAttribution): void;
  onThinkToken?(text: string, messageId: string): void;
  onArtifact?(artifact: GeneratedArtifact, messageId?: string): void;
  onToolCall?(toolCallId: string, params: ToolCallParams): void;
  onToolCallUpdate?(toolCallId: string, params: ToolCallParams): void;
  onPlan?(entries: PlanEntry[]): void;
  onDone?(stopReason: StopReason): void;
  onError?(text: string, detail?: string, turnError?: TurnError): void;
  onAuthRequired?(message: string): void;
}

// ---- what a connection reports about its sessions

/** A `session/update` notification that has passed the schema of its kind. */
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

/** A question that waits for the user. */
export interface PendingElicitation {
  requestId: string;
  params: ElicitationParams;
  /** Its turn is over. */
  stale?: boolean;
}

export interface ElicitationReply {
  value?: string | boolean;
  cancelled: boolean;
}

/**
 * Everything that a harness connection reports besides a turn's stream. `parent` is the id of the
 * top-level session: the session's own id when it isn't a subagent's. `source` is the connection's
 * abort signal, which tells the traffic of one connection from that of another.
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
  /** The client's providers pass only the first argument. */
  onSubagentDisconnected(parent: string, hostSessionId?: string): void;
  onElicitation(requestId: string, parent: string, params: ElicitationParams): void;
  onElicitationCancelled(parent: string, requestId: string, subagentSessionId?: string): void;
  onPermissionRequestsCancelled?(parent: string, toolCallIds: string[], subagentSessionId?: string): void;
  /** Throwing answers the harness's request with that error; it waits otherwise. */
  onExtMethod(parent: string, method: string, params: JsonRecord): void;
  onExtNotification(parent: string, method: string, params: JsonRecord): void;
  onCliStatus?(status: CliStatus): void;
  /** Added to a local connection's record by `AcpHandler`. */
  onReadiness?(ready: boolean): void;
  /** Added to a local connection's record by `AcpHandler`: the ids that the connection routed. */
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

// ---- what the harness asks of the client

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
  /** The cancelled tool calls that link a subagent session, by that session's id. */
  childToolCallIds: Map<string, string[]>;
}

export interface TerminalExit {
  exitCode: number | null;
  signal?: string | null;
}

type MaybePromise<T> = T | Promise<T>;

/** Answers the harness's requests for one session during one turn. */
export interface AcpRequestHandler {
  onPermissionRequest(
    sessionId: string,
    toolCall: PermissionToolCall,
    options: PermissionOption[],
    presentationSessionId?: string,
  ): Promise<RequestPermissionOutcome>;
  cancelPermissionRequests(sessionId: string): CancelledPermissions;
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

/** What every session's provider offers, over a local harness or a remote workspace. */
export interface SessionProvider {
  readonly isRunning: boolean;
  readonly agentCapabilities: AgentCapabilities | null;
  sendMessage(sessionId: string, contentBlocks: ContentBlock[], callbacks: StreamCallbacks): Promise<void>;
  cancel(sessionId: string): Promise<void>;
  setSessionConfigOption(params: SetConfigOptionParams): Promise<SetSessionConfigOptionResponse | undefined>;
  setRequestHandler(sessionId: string, handler: AcpRequestHandler | null): void;
  attachSessionStream(sessionId: string, callbacks: StreamCallbacks): void;
  getSubagentContext(childSessionId: string): SubagentContext | undefined;
  nextSubagentReplayAttempt(parentSessionId: string): number;
  discardPendingSubagentReplay(parentSessionId: string, replayAttempt: number): void;
  /** What a session and its subagents wait for the user to answer; without an id, every session's. */
  getPendingElicitations(sessionId?: string): PendingElicitation[];
  /** Answers the session that had asked, or null when nothing waits under this id. */
  resolveElicitation(requestId: string, reply: ElicitationReply): string | null;
  rejectElicitation(requestId: string, error: Error): boolean;
  resolveExtMethod(requestId: string, payload: unknown): boolean;
  rejectExtMethod(requestId: string, error: Error): boolean;
  releaseSessionRequests(sessionId: string): void;
  markSessionRequestsStale(sessionId: string): void;
  ingestTodoToolCall(sessionId: string, toolName: string, rawOutput: unknown): void;
  steer(sessionId: string, prompt: string, attachments?: unknown[]): Promise<SteerResult>;
  compact(sessionId: string, instructions?: string): Promise<CompactResult>;
  abortCompaction(sessionId: string): Promise<CompactAbortResult>;
  /** The agent has finished it and could not report that. */
  endCompaction(sessionId: string): void;
  getMemoryStatus(sessionId: string): Promise<MemoryStatus>;
  setMemoryEnabled(sessionId: string, enabled: boolean): Promise<SetMemoryEnabledResult>;
  submitFeedback(
    sessionId: string,
    sentiment: FeedbackParams['sentiment'],
    reason?: string,
  ): Promise<SubmitFeedbackResult>;
  setSessionTitle(sessionId: string, title: string): Promise<void>;
  /** Nothing when the harness doesn't offer model thinking. */
  readModelThinking(sessionId: string): Promise<ModelThinkingResult | undefined>;
  setModelThinking(sessionId: string, modelId: string, value: string): Promise<ModelThinkingResult | undefined>;
}

/** The connection of one session in a remote workspace. It outlives each link to it. */
export interface RemoteSessionProvider extends SessionProvider {
  /** The session is closed: nothing waits for it any more, and nothing of it is delivered. */
  detachSession(sessionId: string): void;
}

/** One local harness process and its connection; starts on first need and again after a loss. */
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
  /** Before the harness goes: what its subagents ask leaves the screen, and they are shown as running no more. */
  disconnectSubagents(): void;
  /** True when the process is gone, false when it didn't exit. */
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
  /** Without `skipAuth` the harness gets none, and may start the server's sign-in. */
  probeMcpServer(server: JsonRecord, serverName: string, skipAuth?: boolean): Promise<ProbeMcpServerResult>;
  listResources(): Promise<ListResourcesResult>;
}

/** The part of the desktop configuration that a provider is built from. */
export interface HarnessConfig {
  vexel: { executablePath: string; env?: Record<string, string> };
}

export interface LocalProviderOptions {
  /** The user's application skills root; created before each start. */
  userSkillsDir: string;
}
