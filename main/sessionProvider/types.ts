// The records through which the agent protocol client, the session orchestration and the
// harness connection meet. Session ids here are the harness's (ACP) ids unless a name says otherwise.
import type {
  AgentCapabilities,
  AuthMethod,
  AvailableCommand,
  ContentBlock,
  Implementation,
  InitializeRequest,
  InitializeResponse,
  LoadSessionRequest,
  LoadSessionResponse,
  McpServer,
  NewSessionRequest,
  NewSessionResponse,
  PermissionOption,
  PermissionOptionKind,
  PlanEntry,
  PromptRequest,
  PromptResponse,
  RequestPermissionOutcome,
  SessionConfigOption,
  SetSessionConfigOptionResponse,
  StopReason,
  ToolCallContent,
  ToolCallLocation,
} from '@agentclientprotocol/sdk';

export type {
  AgentCapabilities,
  AuthMethod,
  AvailableCommand,
  ContentBlock,
  LoadSessionResponse,
  McpServer,
  NewSessionResponse,
  PermissionOption,
  PermissionOptionKind,
  PlanEntry,
  RequestPermissionOutcome,
  SessionConfigOption,
  SetSessionConfigOptionResponse,
  StopReason,
  ToolCallLocation,
};

export type JsonRecord = Record<string, unknown>;

// --- one connection -------------------------------------------------------------------------

export interface SetConfigOptionParams {
  sessionId: string;
  configId: string;
  value: string | boolean;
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
  memory: unknown;
}

// --- what a turn streams --------------------------------------------------------------------

export interface ToolDiff {
  path: string;
  oldText: string;
  newText: string;
}

export interface BackgroundWaitCommand {
  command: string;
  startedAt?: string;
}

/** A tool call, or an update of one, in the one form that the rest of the application knows. */
export interface ToolCallParams {
  /** Absent only in updates. */
  name?: string;
  /** Absent only in updates. */
  args?: JsonRecord;
  locations?: ToolCallLocation[];
  /** The text summary of the content items. */
  content?: string;
  status?: string;
  diffs?: ToolDiff[];
  subagentSessionId?: string;
  generatedChars?: number;
  backgroundWaitCommands?: BackgroundWaitCommand[];
  handoff?: true;
  /** Only in updates. */
  rawOutput?: unknown;
}

export interface ModelAttribution {
  requestedModelId?: string;
  responseModelId?: string;
}

export interface ArtifactLink {
  uri: string;
  name: string;
  title?: string;
  mimeType?: string;
  size?: number;
}

export const TURN_ERROR_KINDS = [
  'budget_exhausted',
  'rate_limit',
  'transport_failure',
  'stream_interrupted',
  'provider_5xx',
  'provider_error',
  'bad_request',
  'content_filter',
  'context_window_exceeded',
  'invalid_request_payload',
  'model_retired',
  'compaction_failed',
  'remote_taken_over',
  'remote_dead',
] as const;

export type TurnErrorKind = (typeof TURN_ERROR_KINDS)[number];

/** A failed turn, as the user is told about it. */
export interface TurnError {
  text: string;
  detail?: string;
  kind?: TurnErrorKind;
  /** Epoch milliseconds after which sending again can succeed. */
  retryAtMs?: number;
  /** ISO-8601; only when the error was restored from the harness's session log. */
  occurredAt?: string;
}

/** Receives what one turn, or one session between its turns, streams. Absent members are skipped. */
export interface StreamCallbacks {
  onUserToken?(text: string, messageId?: string): void;
  onToken?(text: string, messageId: string, attribution?: ModelAttribution): void;
  onThinkToken?(text: string, messageId: string): void;
  onArtifact?(artifact: ArtifactLink, messageId?: string): void;
  onToolCall?(toolCallId: string, params: ToolCallParams): void;
  onToolCallUpdate?(toolCallId: string, params: ToolCallParams): void;
  onPlan?(entries: PlanEntry[]): void;
  onDone?(stopReason: StopReason): void;
  onError?(text: string, detail?: string, turnError?: TurnError): void;
  onAuthRequired?(message: string): void;
}

// --- what a connection reports about its sessions -------------------------------------------

/** One entry of a session's todo list. */
export interface SessionTodoItem {
  id?: number;
  content: string;
  status: 'pending' | 'in_progress' | 'completed' | 'blocked';
  activeForm?: string;
  note?: string;
}

/** A child session as its parent's connection announced it, without the update's kind. */
export interface SubagentAssociation extends JsonRecord {
  sessionId: string;
  cwd?: string;
  state?: JsonRecord;
  capabilities?: unknown;
}

/** A `session/update` notification as received; only the two ids are relied on. */
export interface SessionNotification {
  sessionId: string;
  update: JsonRecord & { sessionUpdate: string };
}

export interface DirectedMessageIdentity {
  childSessionId: string;
  sourceMessageId: string;
}

export interface SubagentReplayCommit {
  updates: SubagentAssociation[];
  notifications: SessionNotification[];
  directedMessages: DirectedMessageIdentity[];
}

export interface ElicitationParams {
  message: string;
  /** The requested form schema. */
  schema: JsonRecord;
  toolCallId?: string;
  subagentSessionId?: string;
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
  onTodosUpdate(sessionId: string, todos: SessionTodoItem[]): void;
  onSubagentUpdate(parent: string, update: SubagentAssociation, source?: AbortSignal): void;
  onSubagentNotification(parent: string, notification: SessionNotification, source?: AbortSignal): void;
  onSubagentReplayStarted?(parent: string, replayAttempt: number, source?: AbortSignal): void;
  onSubagentReplayCommitted?(parent: string, commit: SubagentReplayCommit, replayAttempt: number, source?: AbortSignal): void;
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
  availableModels: { id: string; name: string; description?: string }[];
  configOptions: SessionConfigOption[];
  /** The application's session id; null for a discovery session. */
  id: string | null;
  cwd: string;
}

// --- what the harness asks of the client ----------------------------------------------------

/** The tool call of a permission request, as received. */
export interface PermissionToolCall extends JsonRecord {
  toolCallId: string;
  title?: string | null;
  kind?: string | null;
  rawInput?: unknown;
  content?: (ToolCallContent | JsonRecord)[] | null;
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

// --- vendor operations ----------------------------------------------------------------------

export interface AuthStatusInfo {
  /** "unknown" means that the harness couldn't be asked, never that nobody is signed in. */
  status: 'authenticated' | 'unauthenticated' | 'unknown';
  authMethods: AuthMethod[];
  ssoSupported: boolean;
  harnessStartupError?: string;
}

export interface SteerResult extends JsonRecord {
  /** "injected": the guidance joined the running turn. */
  status: string;
}

export interface CompactResult extends JsonRecord {
  status: 'completed' | 'cancelled' | 'failed';
}

export interface CompactAbortResult extends JsonRecord {
  status: 'aborted' | 'notCompacting';
}

export interface SsoOrganization {
  id: string;
  name: string;
}

export interface SsoBeginResult {
  requestId: string;
  authorizeUrl: string;
  expiresAt: string;
}

export interface SsoAuthenticated {
  status: 'authenticated';
  org: SsoOrganization;
}

export type SsoAwaitResult = SsoAuthenticated | { status: 'org_selection_required'; organizations: SsoOrganization[] };

export interface SsoCredential {
  credential: string;
  orgId: string;
  orgName?: string;
  region?: string;
  expiry: string;
}

export interface ImportDiscovery {
  apps: {
    id: string;
    displayName: string;
    skills: { name: string; description: string; path: string; sourceAppId: string; sourceAppName: string }[];
    mcpServers: { name: string; command?: string; url?: string; sourceAppId: string; sourceAppName: string }[];
  }[];
}

export interface ImportSelection {
  skills: { sourceAppId: string; path: string }[];
  mcpServers: { sourceAppId: string; name: string }[];
}

export interface ImportApplyResult {
  results: {
    kind: 'skill' | 'mcpServer';
    sourceAppId: string;
    name?: string;
    path?: string;
    outcome: 'imported' | 'skipped' | 'error';
    reason?: string;
  }[];
  warnings?: string[];
}

export interface PathTrustInfo {
  trusted: boolean;
  blocked: ('skills' | 'project_config' | 'pi_settings')[];
  decisionSource: string | null;
}

export interface ProbeMcpServerResult extends JsonRecord {
  tools: ({ name: string } & JsonRecord)[];
  needsAuth: boolean;
  error: string | null;
  keychainDenied?: boolean;
}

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

export interface ResourceInfo extends JsonRecord {
  id: string;
  enabled: boolean;
  kind?: string;
  label?: string;
  description?: string;
  defaultEnabled?: boolean;
  overridden?: boolean;
  restartRequired?: boolean;
  experimental?: boolean;
  locked?: boolean;
  orgPolicy?: 'ON' | 'OFF' | 'FORCE_ON' | 'FORCE_OFF';
}

export interface ListResourcesResult extends JsonRecord {
  supported: boolean;
  resources: ResourceInfo[];
}

export interface ModelThinkingResult {
  configOptions: SessionConfigOption[];
}

export type FeedbackSentiment = 'positive' | 'negative';

// --- providers ------------------------------------------------------------------------------

export interface SubagentContext {
  parentSessionId: string;
  cwd?: string;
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
  getMemoryStatus(sessionId: string): Promise<MemoryStatus>;
  setMemoryEnabled(sessionId: string, enabled: boolean): Promise<SetMemoryEnabledResult>;
  submitFeedback(sessionId: string, sentiment: FeedbackSentiment, reason?: string): Promise<{ status: 'recorded' }>;
  setSessionTitle(sessionId: string, title: string): Promise<void>;
  /** Nothing when the harness doesn't offer model thinking. */
  readModelThinking(sessionId: string): Promise<ModelThinkingResult | undefined>;
  setModelThinking(sessionId: string, modelId: string, value: string): Promise<ModelThinkingResult | undefined>;
}

/** One local harness process and its connection; starts on first need and again after a loss. */
export interface LocalSessionProvider extends SessionProvider {
  readonly agentInfo: Implementation | null;
  readonly authMethods: AuthMethod[];
  /** Text about the last failed start, until the next successful one. */
  readonly harnessStartupError: string | undefined;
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
  /** True when the process is gone, false when it didn't exit. */
  dispose(): Promise<boolean>;
  authenticate(methodId?: string): Promise<void>;
  cancelAuthenticate(): void;
  logout(): Promise<void>;
  getAuthStatus(): Promise<AuthStatusInfo>;
  ssoBegin(region?: string): Promise<SsoBeginResult>;
  ssoAwait(requestId: string): Promise<SsoAwaitResult>;
  ssoSelectOrg(requestId: string, orgId: string): Promise<SsoAuthenticated>;
  ssoCancel(requestId: string): Promise<void>;
  getSsoCredential(): Promise<SsoCredential>;
  setOnboardingFlag(seenAt: string): Promise<void>;
  importDiscover(): Promise<ImportDiscovery>;
  importApply(selection: ImportSelection): Promise<ImportApplyResult>;
  getPathTrust(path: string): Promise<PathTrustInfo>;
  setPathTrust(path: string, decision: 'trust' | 'deny'): Promise<PathTrustInfo>;
  probeMcpServer(server: JsonRecord, serverName: string, skipAuth: boolean): Promise<ProbeMcpServerResult>;
  listResources(): Promise<ListResourcesResult>;
}

/** The part of the desktop configuration that a provider is built from. */
export interface HarnessConfig {
  vexel: { executablePath: string; env?: Record<string, string> };
}

/** Where a local provider finds what the harness needs, and what the window can show. */
export interface LocalProviderOptions {
  /** Directory of the script runtime, put behind the harness's PATH. */
  nodeBinDir: string;
  /** The application's own skills folder among its resources. */
  bundledSkillsDir: string;
  /** The user's application skills root; created before each start. */
  userSkillsDir: string;
  /** The window has question cards: without them a question would wait unseen. */
  elicitation?: boolean;
  /** The window shows subagents: without that their permission requests would wait unseen. */
  subagents?: boolean;
}
