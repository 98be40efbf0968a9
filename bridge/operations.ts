// All operations that the page can request from the main process, in one typed table that both sides import. To add an
// operation, add its signature to `Operations` and its payload to `PAYLOADS`, and register a handler in main/ipc/. The
// arguments are sent as one record with named fields; the reply arrives as an `IpcResult`.
import type { z } from 'zod';
import type { PermissionOptionKind } from '@/shared/acp/protocol';
import type {
  AuthStatusInfo,
  CompactResult,
  ImportApplyResult,
  ImportDiscovery,
  ImportSelection,
  ListResourcesResult,
  ProbeMcpServerResult,
  SsoAwaitResult,
  SsoBeginResult,
  SsoSelectOrgResult,
  PathTrustInfo,
} from '@/shared/acp/results';
import type {
  HarnessMcpApplyInput,
  HarnessMcpApplyResult,
  HarnessMcpConfigView,
  HarnessReloadResult,
  LegacyMcpConnectorPreview,
} from '@/shared/mcp/config';
import type {
  ConnectorCatalogView,
  ConnectorOperationResult,
  OrgConnectorActionResult,
  OrgConnectorsResult,
} from '@/shared/mcp/connectors';
import type { StoredMcpServer } from '@/shared/mcp/servers';
import type { Organization, UserProfile } from '@/shared/types/account';
import type { FileAttachment } from '@/shared/types/attachment';
import type { BrowserNavState, CssRectangle } from '@/shared/types/browserViews';
import type { DesktopConfig, DesktopConfigPatch } from '@/shared/types/config';
import type { MessageInput, SendContext, SendOutcome } from '@/shared/types/message';
import type { BytesReadResult, DirEntry, FileReadResult, ImageReadResult } from '@/shared/types/files';
import type {
  BranchesInfo,
  GitDiffScope,
  GitFileStatus,
  GitLogEntry,
  GitMutationResult,
  RepoInfo,
  UntrackedLineCounts,
  WorktreeDirt,
} from '@/shared/types/git';
import type { CreateProjectInput, Project, UpdateProjectPatch } from '@/shared/types/project';
import type { MissedRunEntry, ScheduledTask, ScheduledTaskInput } from '@/shared/types/scheduledTask';
import type { RemoteWorkspaceSummary } from '@/shared/types/remoteWorkspaces';
import type {
  createSessionSchema,
  newSessionSchema,
  PermissionMode,
  QueuedMessage,
  sessionPatchSchema,
  SessionMeta,
  SessionScope,
} from '@/shared/types/session';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import type { SkillInstallResult, SkillSummary } from '@/shared/types/skills';
import type { LogFile, TelemetrySettings, WindowCapture } from '@/shared/types/telemetry';
import type { TranscriptItem } from '@/shared/types/transcript';
import type { RelocationResult } from '@/shared/types/updates';
import type { UiState, UiStateKey } from '@/shared/types/uiState';
import type { UnsentPrompt } from '@/shared/types/unsentPrompt';
import type { Appearance, EarlierMessages, MainEvent } from './events';

export type IpcResult<T = unknown> = { ok: true; data: T } | { ok: false; error: { code: string; message: string } };

export type CreateSessionInput = z.infer<typeof createSessionSchema>;
export type NewSessionOptions = Omit<z.infer<typeof newSessionSchema>, 'scope'>;
export type SessionPatch = z.input<typeof sessionPatchSchema>;

export interface ClearArchiveOptions {
  deleteWorktrees?: boolean;
  /** Keyed by session id; takes precedence over `deleteWorktrees`. */
  deleteWorktreesById?: Record<string, boolean>;
}

export interface CliTerminalOptions {
  cols: number;
  rows: number;
  /**
   * The model and the permission mode only apply if the conversation starts in this terminal. Its first prompt is the
   * one that the session was created with.
   */
  model?: string;
  permissionMode?: PermissionMode;
}

/** Without a session id, this means the active session. */
export interface ArtifactTarget {
  cwd?: string;
  sessionId?: string;
  projectId?: string;
}

export interface PathProbe {
  kind: 'file' | 'dir' | 'other' | null;
  mimeType: string | null;
  cwdRelative: string | null;
}

export interface Operations {
  // System
  ping(): string;
  toggleFullscreen(): void;
  isFullScreen(): boolean;
  hasScreenReader(): boolean;
  getAppearance(): Appearance;
  setWindowOverlayTheme(resolvedTheme: Appearance): void;
  copyPng(dataUrl: string): void;

  // Conversation
  send(message: MessageInput, context: SendContext, sessionId: string): SendOutcome;
  steer(sessionId: string, steerPrompt: string, attachments?: FileAttachment[], promptId?: string): { status: string };
  submitFeedback(sessionId: string, sentiment: 'positive' | 'negative', reason?: string): unknown;
  abort(sessionId: string): void;
  compactSession(sessionId: string, instructions?: string): CompactResult;
  abortCompaction(sessionId: string): { status: 'aborted' | 'notCompacting' };
  newSession(
    draft: string | undefined,
    scope: SessionScope | undefined,
    opts: NewSessionOptions,
  ): { sessionId: string };
  switchTab(sessionId: string): void;
  setModel(modelId: string, sessionId: string): void;
  readModelThinking(sessionId: string): void;
  setModelThinking(modelId: string, value: string, sessionId: string): void;
  setPermissionMode(permissionMode: PermissionMode, sessionId: string): void;
  approveToolCall(toolCallId: string, kind: PermissionOptionKind, approvalId?: string, optionId?: string): void;
  markSessionSeen(sessionId: string): void;
  elicitationResponse(id: string, value: { value?: string | boolean; cancelled: boolean }): void;

  // Tabs and session lists
  closeTab(sessionId: string): void;
  deleteSessionTab(sessionId: string, acpSessionId?: string): void;
  renameSession(sessionId: string, title: string): void;
  openSession(sessionId: string): void;
  command(command: string, args?: string): void;
  /** Stores what the user has typed. A prompt without text, attachments and choices is forgotten. */
  keepUnsent(prompt: UnsentPrompt): void;
  /** Adds a draft that an earlier version stored in the page to the text in its composer. */
  addStoredDraft(draft: UnsentPrompt): void;
  /** Returns what is in the composers, after putting back the submitted prompts that have not arrived anywhere. */
  readUnsent(): UnsentPrompt[];
  requestTabState(scope: SessionScope): void;
  /** Returns the part before the messages that were read last. Null if the conversation has been loaded again since. */
  readEarlierMessages(earlierId: string): EarlierMessages | null;
  startNewChat(scope?: SessionScope): void;
  openConfig(): void;
  openFile(path: string): void;
  probePath(path: string, cwd?: string): PathProbe;
  showItemInFolder(path: string): void;
  openUrl(url: string): void;
  listSessionsMeta(): SessionMeta[];

  // Sessions
  listSessions(projectId: string): SessionMeta[];
  listAllSessionsMetas(): { projectId: string; sessions: SessionMeta[] }[];
  readSessionJson(sessionId: string): string | null;
  /** Returned as bytes, because a string of many megabytes would block the window during the transfer. */
  readHarnessSessionJsonl(sessionId: string): Uint8Array | null;
  readSubagentTranscript(path: string): TranscriptItem[] | null;
  /** Changes whenever the log changes, so that a long log is only read again if necessary. */
  subagentTranscriptVersion(path: string): string | null;
  createSession(input: CreateSessionInput): SessionMeta;
  createAndOpenSession(input: CreateSessionInput): SessionMeta;
  updateSession(projectId: string, id: string, patch: SessionPatch): SessionMeta | null;
  updateQueuedMessages(sessionId: string, queuedMessages: QueuedMessage[]): void;
  deleteSession(projectId: string, id: string, opts?: { deleteWorktree?: boolean }): void;
  clearArchivedSessions(projectId: string, mode?: SessionScope, opts?: ClearArchiveOptions): { deletedCount: number };
  /** Accepts at most 500 sessions. Returns only the worktrees that contain work which would be lost. */
  checkDirtyWorktrees(sessionIds: string[]): WorktreeDirt[];
  cancelAcpSession(sessionId: string): void;
  invalidateAcpSession(sessionId: string): void;
  /** Searches all conversations in the agent's logs, even those from outside this application. Best matches first. */
  searchSessions(query: string, limit?: number): { hits: SessionSearchHit[] };
  /** Creates a session for a conversation that only the agent knows, or returns its existing session. */
  adoptHarnessSession(harnessSessionId: string): { sessionId: string; scope: SessionScope };

  // The files that a design session creates. After `watchArtifact`, `artifactChanged` is sent immediately and after
  // every change.
  watchArtifact(target: ArtifactTarget): void;
  stopWatchArtifact(target?: Partial<ArtifactTarget>): void;
  readArtifact(path: string): string;
  /** `data` is encoded in base64. */
  readArtifactBinary(path: string): { data: string; mimeType: string };

  // Files and attachments
  searchFiles(query: string, cwd?: string): string[];
  readFileForAttachment(sessionId: string, path: string, startLine?: number, endLine?: number): FileAttachment;
  readImageForAttachment(sessionId: string, path: string): FileAttachment;
  stageImageAttachment(
    bytes: Uint8Array<ArrayBuffer>,
    name: string,
    mimeType?: string,
  ): { blobId: string; mimeType: string };
  stageFileAttachment(bytes: Uint8Array<ArrayBuffer>, name: string): FileAttachment;
  pickFiles(defaultPath?: string): string[];
  pickDirectory(): string | null;

  // Files in a session's folder. Here and in the git operations, the default folder is the user's home.
  fsListDir(dirPath?: string, cwd?: string): DirEntry[];
  fsReadFile(filePath: string, cwd?: string): FileReadResult;
  fsReadImage(filePath: string, cwd?: string): ImageReadResult;
  fsReadDocument(filePath: string, cwd?: string): BytesReadResult;
  fsReadPdf(filePath: string, cwd?: string): BytesReadResult;
  fsReadSlides(filePath: string, cwd?: string): BytesReadResult;
  fsReadSheet(filePath: string, cwd?: string): BytesReadResult;
  /** Sends `filesChanged` events until `stopWatchFiles` has been called as often as this operation. */
  watchFiles(cwd: string): void;
  stopWatchFiles(cwd: string): void;

  // Git. If git can't answer, the result is empty. Only `gitDiff` fails if git could not compare every file.
  gitStatus(cwd?: string): GitFileStatus[];
  /** Git's raw output, to be parsed with `parseUnifiedDiff`. `baseRef` is the session's base. */
  gitDiff(scope: GitDiffScope, file?: string, cwd?: string, baseRef?: string): string;
  gitUntrackedLineCounts(cwd: string | undefined, paths: string[]): UntrackedLineCounts;
  gitLog(limit?: number, cwd?: string): GitLogEntry[];
  gitIsRepo(cwd?: string): boolean;
  gitRepoInfo(cwd: string): RepoInfo;
  /** "owner/repository" of the remote `origin`. */
  gitRemote(cwd?: string): string | null;
  /** The file's content at a ref. An empty ref means the index. */
  gitShowFile(cwd: string | undefined, ref: string, filePath: string): string;
  /** Whether a worktree that begins at the ref would lack the file. */
  gitLacksFile(cwd: string, ref: string, filePath: string): boolean;
  gitMergeBase(cwd?: string, baseRef?: string): string;
  gitCommitsAhead(cwd: string | undefined, baseRef: string): number;
  gitBranches(repoPath: string): BranchesInfo;
  gitFetch(repoPath: string): GitMutationResult;
  /** Sends `repoStateChanged` events until `stopWatchRepoState` has been called as often as this operation. */
  watchRepoState(cwd: string): void;
  stopWatchRepoState(cwd: string): void;

  // Terminals, by key (shared/utils/ptyKeys.ts)
  /** Starts the agent's own interface in the session's terminal, or continues with the one that is running. */
  ptyCreateCli(sessionId: string, opts: CliTerminalOptions): void;
  /** Output that reproduces what the terminal shows. */
  ptyGetBuffer(ptyKey: string): string;
  /** Includes terminals whose program has ended. */
  ptyList(): string[];
  terminalOpen(sessionId: string, ptyKey: string, cols: number, rows: number): void;
  terminalWrite(sessionId: string, ptyKey: string, input: string): void;
  /**
   * Reports how many characters the view has drawn since its last report, so that a fast program is slowed down to the
   * speed of the view. 0 means that the view starts showing the terminal, null that it stops.
   */
  terminalDrawn(sessionId: string, ptyKey: string, drawn: number | null): void;
  terminalResize(sessionId: string, ptyKey: string, cols: number, rows: number): void;
  terminalClose(sessionId: string, ptyKey: string): void;

  // Embedded browser views. Operations without a view id apply to the visible view, and do nothing if there is none.
  /** Shows this view instead of the current one, and creates it if necessary. */
  browserSetActiveViewId(viewId: string): void;
  browserClose(viewId: string): void;
  /** Text without a scheme is treated as a web address. */
  browserLoadURL(url: string): void;
  browserGoBack(): void;
  browserGoForward(): void;
  browserReload(): void;
  browserStop(): void;
  browserOpenDevTools(): void;
  browserShow(): void;
  browserHide(): void;
  /** In CSS pixels of the page. */
  browserSetBounds(bounds: CssRectangle): void;
  browserGetNavState(): BrowserNavState;
  /** Ignores files outside the session's folder. */
  htmlPreviewOpenExternally(sessionId: string, relPath: string): void;

  // Scheduled tasks
  listScheduledTasks(): ScheduledTask[];
  createScheduledTask(input: ScheduledTaskInput): ScheduledTask;
  updateScheduledTask(input: ScheduledTaskInput & { id: string }): ScheduledTask;
  deleteScheduledTask(id: string): void;
  setScheduledTaskEnabled(id: string, enabled: boolean): ScheduledTask;
  /** Runs the task now, without changing its schedule. */
  runScheduledTaskNow(id: string): { sessionId: string };
  listMissedRuns(): MissedRunEntry[];
  resolveMissedRun(taskId: string, action: 'run' | 'skip'): void;

  // Skills
  /** Includes hidden skills. */
  listSkills(): SkillSummary[];
  uploadSkillsFromComputer(): SkillInstallResult;
  deleteSkill(dirName: string): void;

  // Signing in, and the account
  getAuthStatus(): AuthStatusInfo;
  authenticate(methodId?: string): void;
  cancelAuthenticate(): void;
  logout(): void;
  ssoBegin(region?: string): SsoBeginResult;
  ssoAwait(requestId: string): SsoAwaitResult;
  ssoSelectOrg(requestId: string, orgId: string): SsoSelectOrgResult;
  ssoCancel(requestId: string): void;
  getOnboardingFlag(): { seenAt: string | null };
  setOnboardingFlag(): void;
  getUserProfile(): UserProfile | undefined;
  getCurrentOrganization(): Organization | undefined;
  /** The workspaces that the user created in the current organization. */
  listRemoteWorkspaces(): RemoteWorkspaceSummary[];

  // MCP servers
  getHarnessMcpConfig(): HarnessMcpConfigView;
  detectLegacyMcpConnectors(): LegacyMcpConnectorPreview[];
  applyHarnessMcpChanges(input: HarnessMcpApplyInput): HarnessMcpApplyResult;
  /** By default the restart waits for all running work. `endProbes` cancels work that only concerns MCP servers. */
  reloadHarnessForMcpChanges(options?: { force?: boolean; endProbes?: boolean }): HarnessReloadResult;
  revealHarnessMcpConfig(): void;
  runHarnessMcpAction(input: { action: 'authenticate'; serverId: string }): { status: 'dispatched' | 'no-session' };
  probeMcpServer(input: { serverId: string; server: StoredMcpServer; skipAuth?: boolean }): ProbeMcpServerResult;
  getAcpReadiness(): boolean;

  // Connectors, by their id in the catalog. Signing in and signing out report their result through events.
  getConnectorCatalog(): ConnectorCatalogView[];
  connectConnector(id: string): ConnectorOperationResult;
  disconnectConnector(id: string): ConnectorOperationResult;
  runConnectorAuth(id: string): { status: 'dispatched' };
  retryConnectorForget(id: string): { status: 'dispatched' };
  getOrgConnectors(): OrgConnectorsResult;
  /** These two reply only when they have finished; a sign-in takes as long as the user needs in the browser. */
  connectOrgConnector(id: string): OrgConnectorActionResult;
  disconnectOrgConnector(id: string): OrgConnectorActionResult;

  // Settings, projects and the agent's capabilities
  listResources(): ListResourcesResult;
  getCapabilities(): void;
  getAgentCapabilities(): Record<string, unknown> | undefined;
  getConfig(): DesktopConfig;
  updateConfig(patch: DesktopConfigPatch): void;
  prewarmCommandDiscovery(context: { scope: SessionScope; projectId?: string; isWorktree?: boolean }): {
    cwd: string | null;
  };
  listProjects(): Project[];
  createProject(input: CreateProjectInput): Project;
  renameProject(id: string, name: string): Project;
  updateProject(id: string, patch: UpdateProjectPatch): Project;
  deleteProject(id: string): void;
  /** Whether the agent uses the skills and settings that the project's folder contains. */
  checkProjectTrust(input: { projectId: string }): PathTrustInfo;
  trustProject(input: { projectId: string }): PathTrustInfo;
  getUiState(): UiState;
  setUiState<K extends UiStateKey>(key: K, value: UiState[K]): void;

  // Import from other agent applications on this computer
  importDiscover(): ImportDiscovery;
  /** Names of the folders in the agent's skills folder. */
  importInstalledSkills(): string[];
  importApply(selection: ImportSelection): ImportApplyResult;

  // Updates. `updateStatus` events report the results.
  checkForUpdates(): void;
  downloadUpdate(): void;
  cancelUpdateDownload(): void;
  installUpdate(): void;
  getAppVersion(): string;
  /** macOS only. On success, the application restarts from there. */
  moveAppToUserApplications(): RelocationResult;

  // Diagnostics
  /** Whether the application sends crash reports, and where it sends usage counts. */
  getTelemetrySettings(): TelemetrySettings;
  /**
   * Forwards an envelope of the page's crash-report client, which may be compressed with gzip. Returns the HTTP status
   * of the service, or 0 if it didn't answer.
   */
  sendCrashEnvelope(envelope: Uint8Array<ArrayBuffer>): number;
  /** Also added to the main process's crash reports. Null removes the context. */
  setSentryContext(key: string, context: Record<string, unknown> | null): void;
  readLogDirFiles(): LogFile[];
  captureWindowScreenshot(): WindowCapture | null;
}

export type OperationName = keyof Operations;
export type OperationReply<O extends OperationName> = ReturnType<Operations[O]>;

/** Operations that have no reply; not even a failure is reported. */
export const ONE_WAY_OPERATIONS = [
  'keepUnsent',
  'addStoredDraft',
  'terminalWrite',
  'terminalDrawn',
  'setSentryContext',
] as const satisfies OperationName[];
export type OneWayOperation = (typeof ONE_WAY_OPERATIONS)[number];
export type RequestOperation = Exclude<OperationName, OneWayOperation>;

const CHANNELS: { [O in OperationName]?: string } = {
  ptyGetBuffer: 'pty:getBuffer',
  ptyList: 'pty:list',
  terminalOpen: 'terminal:open',
  terminalWrite: 'terminal:write',
  terminalDrawn: 'terminal:drawn',
  terminalResize: 'terminal:resize',
  terminalClose: 'terminal:close',
};

/** Most channels have the name of their operation. */
export const channelOf = (operation: OperationName): string => CHANNELS[operation] ?? operation;

type Arguments<O extends OperationName> = Parameters<Operations[O]>;

/** The arguments under their names. Omitted arguments are keys without a value. */
type Named<Args extends unknown[], Keys extends { [Index in keyof Args]-?: string }> = {
  [Index in Exclude<keyof Args, keyof unknown[]> as Keys[Index]]: Args[Index];
};

/** Puts the arguments into a record under these names, in order. There must be a name for each argument. */
const named =
  <Args extends unknown[], const Keys extends { [Index in keyof NoInfer<Args>]-?: string }>(...keys: Keys) =>
  (...args: Args) =>
    Object.fromEntries(keys.map((key, index) => [key, args[index]])) as Named<Args, Keys>;

const nothing = () => undefined;
const itself =
  <Input>() =>
  (input: Input) =>
    input;

type Payload<O extends OperationName> = Arguments<O> extends [] ? undefined : object;

/** Converts the arguments of each operation into the payload for its channel. */
export const PAYLOADS = {
  ping: nothing,
  toggleFullscreen: nothing,
  isFullScreen: nothing,
  hasScreenReader: nothing,
  getAppearance: nothing,
  setWindowOverlayTheme: named('resolvedTheme'),
  copyPng: named('dataUrl'),

  send: named('message', 'context', 'sessionId'),
  steer: named('sessionId', 'steerPrompt', 'attachments', 'promptId'),
  submitFeedback: named('sessionId', 'sentiment', 'reason'),
  abort: named('sessionId'),
  compactSession: named('sessionId', 'instructions'),
  abortCompaction: named('sessionId'),
  newSession: (draft, scope, options) => ({ draft, scope, ...options }),
  switchTab: named('sessionId'),
  setModel: named('modelId', 'sessionId'),
  readModelThinking: named('sessionId'),
  setModelThinking: named('modelId', 'value', 'sessionId'),
  setPermissionMode: named('permissionMode', 'sessionId'),
  approveToolCall: named('toolCallId', 'kind', 'approvalId', 'optionId'),
  markSessionSeen: named('sessionId'),
  elicitationResponse: named('id', 'value'),

  closeTab: named('sessionId'),
  deleteSessionTab: named('sessionId', 'acpSessionId'),
  renameSession: named('sessionId', 'title'),
  openSession: named('sessionId'),
  command: named('command', 'args'),
  keepUnsent: itself(),
  addStoredDraft: itself(),
  readUnsent: nothing,
  requestTabState: named('scope'),
  readEarlierMessages: named('earlierId'),
  startNewChat: named('scope'),
  openConfig: nothing,
  openFile: named('path'),
  probePath: named('path', 'cwd'),
  showItemInFolder: named('path'),
  openUrl: named('url'),
  listSessionsMeta: nothing,

  listSessions: named('projectId'),
  listAllSessionsMetas: nothing,
  readSessionJson: named('sessionId'),
  readHarnessSessionJsonl: named('sessionId'),
  readSubagentTranscript: named('path'),
  subagentTranscriptVersion: named('path'),
  createSession: itself(),
  createAndOpenSession: itself(),
  updateSession: named('projectId', 'id', 'patch'),
  updateQueuedMessages: named('sessionId', 'queuedMessages'),
  deleteSession: (projectId, id, opts) => ({ projectId, id, ...opts }),
  clearArchivedSessions: (projectId, mode, opts) => ({ projectId, mode, ...opts }),
  checkDirtyWorktrees: named('sessionIds'),
  cancelAcpSession: named('sessionId'),
  invalidateAcpSession: named('sessionId'),
  searchSessions: named('query', 'limit'),
  adoptHarnessSession: named('harnessSessionId'),

  watchArtifact: itself(),
  stopWatchArtifact: (target) => target ?? {},
  readArtifact: named('path'),
  readArtifactBinary: named('path'),

  searchFiles: named('query', 'cwd'),
  readFileForAttachment: named('sessionId', 'path', 'startLine', 'endLine'),
  readImageForAttachment: named('sessionId', 'path'),
  stageImageAttachment: named('bytes', 'name', 'mimeType'),
  stageFileAttachment: named('bytes', 'name'),
  pickFiles: named('defaultPath'),
  pickDirectory: nothing,

  fsListDir: named('dirPath', 'cwd'),
  fsReadFile: named('filePath', 'cwd'),
  fsReadImage: named('filePath', 'cwd'),
  fsReadDocument: named('filePath', 'cwd'),
  fsReadPdf: named('filePath', 'cwd'),
  fsReadSlides: named('filePath', 'cwd'),
  fsReadSheet: named('filePath', 'cwd'),
  watchFiles: named('cwd'),
  stopWatchFiles: named('cwd'),

  gitStatus: named('cwd'),
  gitDiff: named('scope', 'file', 'cwd', 'baseRef'),
  gitUntrackedLineCounts: named('cwd', 'paths'),
  gitLog: named('limit', 'cwd'),
  gitIsRepo: named('cwd'),
  gitRepoInfo: named('cwd'),
  gitRemote: named('cwd'),
  gitShowFile: named('cwd', 'ref', 'filePath'),
  gitLacksFile: named('cwd', 'ref', 'filePath'),
  gitMergeBase: named('cwd', 'baseRef'),
  gitCommitsAhead: named('cwd', 'baseRef'),
  gitBranches: named('repoPath'),
  gitFetch: named('repoPath'),
  watchRepoState: named('cwd'),
  stopWatchRepoState: named('cwd'),

  ptyCreateCli: (sessionId, opts) => ({ sessionId, ...opts }),
  ptyGetBuffer: named('ptyKey'),
  ptyList: nothing,
  terminalOpen: named('sessionId', 'ptyKey', 'cols', 'rows'),
  terminalWrite: named('sessionId', 'ptyKey', 'input'),
  terminalDrawn: named('sessionId', 'ptyKey', 'drawn'),
  terminalResize: named('sessionId', 'ptyKey', 'cols', 'rows'),
  terminalClose: named('sessionId', 'ptyKey'),

  // Here and in the events, the field with the view's id is called `sessionId`.
  browserSetActiveViewId: named('sessionId'),
  browserClose: named('sessionId'),
  browserLoadURL: named('url'),
  browserGoBack: nothing,
  browserGoForward: nothing,
  browserReload: nothing,
  browserStop: nothing,
  browserOpenDevTools: nothing,
  browserShow: nothing,
  browserHide: nothing,
  browserSetBounds: itself(),
  browserGetNavState: nothing,
  htmlPreviewOpenExternally: named('sessionId', 'relPath'),

  listScheduledTasks: nothing,
  createScheduledTask: itself(),
  updateScheduledTask: itself(),
  deleteScheduledTask: named('id'),
  setScheduledTaskEnabled: named('id', 'enabled'),
  runScheduledTaskNow: named('id'),
  listMissedRuns: nothing,
  resolveMissedRun: named('taskId', 'action'),

  listSkills: nothing,
  uploadSkillsFromComputer: nothing,
  deleteSkill: named('dirName'),

  getAuthStatus: nothing,
  authenticate: named('methodId'),
  cancelAuthenticate: nothing,
  logout: nothing,
  ssoBegin: named('region'),
  ssoAwait: named('requestId'),
  ssoSelectOrg: named('requestId', 'orgId'),
  ssoCancel: named('requestId'),
  getOnboardingFlag: nothing,
  setOnboardingFlag: nothing,
  getUserProfile: nothing,
  getCurrentOrganization: nothing,
  listRemoteWorkspaces: nothing,

  getHarnessMcpConfig: nothing,
  detectLegacyMcpConnectors: nothing,
  applyHarnessMcpChanges: itself(),
  reloadHarnessForMcpChanges: (options) => options ?? {},
  revealHarnessMcpConfig: nothing,
  runHarnessMcpAction: itself(),
  probeMcpServer: itself(),
  getAcpReadiness: nothing,

  getConnectorCatalog: nothing,
  connectConnector: named('id'),
  disconnectConnector: named('id'),
  runConnectorAuth: named('id'),
  retryConnectorForget: named('id'),
  getOrgConnectors: nothing,
  connectOrgConnector: named('id'),
  disconnectOrgConnector: named('id'),

  listResources: nothing,
  getCapabilities: nothing,
  getAgentCapabilities: nothing,
  getConfig: nothing,
  updateConfig: named('patch'),
  prewarmCommandDiscovery: named('context'),
  listProjects: nothing,
  createProject: itself(),
  renameProject: named('id', 'name'),
  // Send only the fields that may be patched, so that a patch can't change which project it applies to.
  updateProject: (id, { name, instructions, contextFiles }) => ({
    id,
    ...(name !== undefined && { name }),
    ...(instructions !== undefined && { instructions }),
    ...(contextFiles !== undefined && { contextFiles }),
  }),
  deleteProject: named('id'),
  checkProjectTrust: itself(),
  trustProject: itself(),
  getUiState: nothing,
  setUiState: named('key', 'value'),

  importDiscover: nothing,
  importInstalledSkills: nothing,
  importApply: named('selection'),

  checkForUpdates: nothing,
  downloadUpdate: nothing,
  cancelUpdateDownload: nothing,
  installUpdate: nothing,
  getAppVersion: nothing,
  moveAppToUserApplications: nothing,

  getTelemetrySettings: nothing,
  sendCrashEnvelope: named('envelope'),
  setSentryContext: named('key', 'context'),
  readLogDirFiles: nothing,
  captureWindowScreenshot: nothing,
} satisfies { [O in OperationName]: (...args: Arguments<O>) => Payload<O> };

/** What the page sends on the operation's channel. */
export type PayloadOf<O extends OperationName> = ReturnType<(typeof PAYLOADS)[O]>;

/** The global object `vexel`, as the page's scripts see it. */
export type VexelApi = {
  [O in RequestOperation]: (...args: Arguments<O>) => Promise<IpcResult<OperationReply<O>>>;
} & {
  [O in OneWayOperation]: (...args: Arguments<O>) => void;
} & {
  /** Call this when all parts of the page have subscribed. Events wait until then, so that every part receives them. */
  startEvents(): void;
  /** Immediately returns a function that ends this subscription. */
  onMessage(callback: (event: MainEvent) => void): () => void;
  /** The path of a file that was dropped or picked in the page; empty for a file that exists only in memory. */
  getPathForFile(file: unknown): Promise<IpcResult<string>>;
};
