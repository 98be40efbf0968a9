// Everything that the main process tells the page, as one union of plain records on one channel.
// A new event is a new member here; the page's router (ui/foundation/eventDispatcher.ts) decides who gets it.
import type { GeneratedArtifact, ModelAttribution } from '@/shared/acp/content';
import type { AgentActivityEvent } from '@/shared/acp/notifications';
import type { PermissionOptionKind, ToolCallStatus } from '@/shared/acp/protocol';
import type { SubagentAssociation, SubagentDirectedMessage, SubagentNotification } from '@/shared/acp/subagents';
import type { HarnessMcpConfigView, RestartHindrance } from '@/shared/mcp/config';
import type { ConnectorAuthState, ConnectorForgetState } from '@/shared/mcp/connectors';
import type { AgentStatus } from '@/shared/types/agentStatus';
import type { ArtifactPreview, ArtifactSummary } from '@/shared/types/artifacts';
import type { FileAttachment } from '@/shared/types/attachment';
import type { BrowserNavState } from '@/shared/types/browserViews';
import type { AvailableCommand, ModelInfo, PermissionModeInfo } from '@/shared/types/capabilities';
import type { MissedRunEntry, ScheduledTask } from '@/shared/types/scheduledTask';
import type { LoadMessagesContext, PermissionMode, SessionMeta, SessionScope } from '@/shared/types/session';
import type { SkillSummary } from '@/shared/types/skills';
import type { ToolCall, ToolDiff } from '@/shared/types/toolCall';
import type { TodoItem, TranscriptItem } from '@/shared/types/transcript';
import type { TurnError } from '@/shared/types/turnError';
import type { UpdateStatus } from '@/shared/types/updates';

export const MAIN_EVENT_CHANNEL = 'main-event';

/** Shown in the agent's order, under its own label. */
export interface ApprovalOption {
  kind: PermissionOptionKind;
  label: string;
}

/** What is known of a tool call so far. */
interface ToolCallNews extends Partial<ToolCall> {
  toolCallId: string;
  status?: ToolCallStatus;
}

/** How far the start of a session in its remote workspace is. */
export interface RemoteStartProgress {
  state: 'starting' | 'provisioning';
  step?: 'preparing' | 'cloning' | 'fetching' | 'creating-worktree';
}

/** Fields by event type, all beside `type`. */
interface MainEvents {
  // A session's stream and turn
  userMessageSent: { sessionId: string; text: string; attachments?: FileAttachment[] };
  streamStart: { sessionId: string };
  backgroundRunStarted: { sessionId: string; reason: string };
  streamToken: { sessionId: string; messageId: string; token: string; attribution?: ModelAttribution };
  streamEnd: { sessionId: string };
  artifact: { sessionId: string; artifact: GeneratedArtifact; messageId?: string };
  thinkToken: { sessionId: string; messageId: string; token: string };
  thinkDone: { sessionId: string; messageId: string; durationMs?: number };
  toolCall: { sessionId: string } & Omit<ToolCallNews, 'diffs'>;
  /** `restored`: background work that settled while nobody listened, told again after the session was loaded. */
  toolCallUpdate: { sessionId: string; restored?: boolean } & ToolCallNews;
  toolCallResult: { sessionId: string; success: boolean } & Omit<ToolCallNews, 'status'>;
  error: { sessionId: string } & TurnError;
  agentActivity: { sessionId: string; event: AgentActivityEvent };
  routedModel: { sessionId: string; requestedModelId: string; routedModelId: string };
  authRequired: { sessionId: string };
  agentDone: { sessionId: string; aborted: boolean; stopReason?: string };
  requestApproval: {
    sessionId: string;
    toolCallId: string;
    approvalId?: string;
    subagentSessionId?: string;
    name?: string;
    args?: Record<string, unknown>;
    /** What the call would change, when it has no arguments that say so. */
    diffs?: ToolDiff[];
    options: ApprovalOption[];
  };
  approvalCancelled: { sessionId: string; toolCallIds: string[]; subagentSessionId?: string };
  streamCancelling: {
    sessionId: string;
    steerPrompt?: string;
    attachments?: FileAttachment[];
    steerPrompts?: string[];
  };
  steerAcknowledged: { sessionId: string; text: string };
  /** They go back to the composer. The attachments are those that no bubble has. */
  steerQueueDropped: { sessionId: string; steering: string[]; attachments?: FileAttachment[] };
  elicitationRequest: {
    id: string;
    sessionId: string | null;
    subagentSessionId?: string;
    kind: 'confirm' | 'select' | 'multiSelect' | 'input';
    title: string;
    options?: string[];
    placeholder?: string;
  };
  elicitationCancelled: { sessionId: string; subagentSessionId?: string; requestId?: string };
  usageUpdate: { sessionId: string; used: number; size: number };
  todosUpdate: { sessionId: string; todos: TodoItem[] };
  /** While a remote session is being started. */
  sessionStartupProgress: { sessionId: string } & RemoteStartProgress;
  /** What a command-line agent reports of itself from its terminal. */
  agentStatus: { sessionId: string; status: AgentStatus };

  // What can be chosen, and what was
  globalCapabilities: { models?: ModelInfo[]; permissionModes?: PermissionModeInfo[] };
  sessionCapabilities: {
    sessionId: string;
    models?: ModelInfo[];
    permissionModes?: PermissionModeInfo[];
    modelThinkingSupported?: boolean;
  };
  modelChanged: { sessionId: string; modelId: string };
  permissionModeChanged: { sessionId: string; permissionMode: PermissionMode };
  sessionAvailableCommands: { sessionId: string; commands: AvailableCommand[] };
  cwdAvailableCommands: { cwd: string; commands: AvailableCommand[] };
  availableCommandsInvalidated: { cwd: string };

  // The agent's process and its subagents
  cliStatus: { state: 'starting' | 'retrying' | 'ready' | 'failed'; attempt?: number; message?: string };
  subagentUpdate: { sessionId: string; update: SubagentAssociation };
  subagentNotification: { sessionId: string; notification: SubagentNotification };
  subagentReplayStarted: { sessionId: string };
  subagentReplayCommitted: {
    sessionId: string;
    updates: SubagentAssociation[];
    notifications: SubagentNotification[];
    directedMessages: SubagentDirectedMessage[];
  };
  subagentReplayRolledBack: { sessionId: string };
  subagentDisconnected: { sessionId: string };
  harnessRestarted: { restartGeneration: number };
  harnessRestartFailed: { error: string };
  harnessRestartDeferred: { waitsFor: RestartHindrance };
  acpReadiness: { ready: boolean };
  workspaceChanged: { cwd: string };
  /** A branch, the checked-out commit or what was fetched. Here and below, `cwd` is the folder as it was watched. */
  repoStateChanged: { cwd: string };
  /** The paths are relative to the folder, in the system's own form; without them anything may have changed. */
  filesChanged: { cwd: string; paths?: string[] };
  terminalOutput: { sessionId: string; terminalId: string; chunk: string };
  terminalExit: { sessionId: string; terminalId: string; exitCode: number | null; signal: string | null };

  // The user's terminals, by key (shared/utils/ptyKeys.ts)
  /** What a session's agent prints in its own interface. */
  ptyData: { ptyKey: string; data: string };
  /** What a shell prints. `replay`: all that it still holds, for a view that opened it anew, in place of what that has. */
  terminalData: { ptyKey: string; data: string; replay?: true };
  /** Only for a program that ended by itself. */
  ptyExit: { ptyKey: string; exitCode?: number; signal?: number };

  // Design
  /** Everything that the session has made so far, the newest first, and the text of one of them. */
  artifactChanged: { sessionId?: string | null; artifacts: ArtifactSummary[]; preview: ArtifactPreview | null };

  // Embedded browser views. `sessionId` is the id of the view (`browserViewId`).
  browserLoading: { isLoading: boolean; sessionId: string };
  browserNavState: BrowserNavState & { sessionId: string };

  // Scheduled tasks and skills, each with the whole list
  scheduledTasksChanged: { tasks: ScheduledTask[] };
  missedRunsChanged: { entries: MissedRunEntry[] };
  /** Hidden skills too. */
  skillsChanged: { skills: SkillSummary[] };

  // Session lists, tabs and navigation
  tabState: {
    scope: SessionScope;
    tabs: SessionMeta[];
    activeSessionId: string | null;
    streamingSessionIds: string[];
  };
  loadMessages: {
    sessionId: string;
    scope?: SessionScope;
    messages: TranscriptItem[];
    context: LoadMessagesContext;
    /** A turn of the session runs that this page has not heard of. */
    isRunning?: boolean;
    /** Only for a remote session: what its record has comes at once, and all of it when its workspace has answered. */
    source?: 'record' | 'workspace';
    /** Only when these messages are the end of a long conversation: `readEarlierMessages` gives the others. */
    earlierId?: string;
    /** Tool calls that work in the background. A page that was loaded since has not seen them go there. */
    backgroundCallIds?: string[];
  };
  restoreDraft: { text: string; scope: SessionScope; sessionId: string };
  sessionMetasChanged: { sessions: SessionMeta[] };
  sessionsChanged: { projectId: string };
  projectsChanged: object;
  cwd: { sessionId: string; scope: SessionScope; cwd: string };
  navigateToSession: { sessionId: string; scope: SessionScope };
  /** The user chose it in the menu of a preview, which the id names; with the selected text, if any was. */
  copyToChat: { contextId: string; selectionText: string | null };
  addAttachment: { sessionId: string; attachment: FileAttachment };

  // The application
  notify: { level: 'info' | 'warn' | 'error'; message: string };
  authStatusChanged: { status: 'authenticated' | 'unauthenticated' };
  configChanged: object;
  harnessMcpConfigChanged: { view: HarnessMcpConfigView };
  /** Each by the connector's id in the catalog. */
  connectorAuthStateChanged: { connectorId: string } & ConnectorAuthState;
  connectorForgetStateChanged: { connectorId: string } & ConnectorForgetState;
  configStatus: {
    configValid: boolean;
    resolvedCliPath?: string;
    launchError?: { reason: 'bundled-harness-missing'; expectedPath: string };
    /** Why the configuration file could not be read, and where it is. */
    configError?: string;
    configFile?: string;
  };
  fullscreenChanged: { isFullscreen: boolean };
  appearanceChanged: { appearance: Appearance };
  updateStatus: UpdateStatus;
}

/** A part of a long conversation, which comes before the part that was read last. */
export interface EarlierMessages {
  messages: TranscriptItem[];
  hasMore: boolean;
}

export type Appearance = 'dark' | 'light';

export type MainEventType = keyof MainEvents;
export type MainEventOf<T extends MainEventType> = { type: T } & MainEvents[T];
export type MainEvent = { [T in MainEventType]: MainEventOf<T> }[MainEventType];

/** The push function that every service of the main process gets. */
export type Emit = (event: MainEvent) => void;
