// All events that the main process sends to the page, as one union of plain records on one channel. To add an event, add
// its fields to `MainEvents`; ui/foundation/eventDispatcher.ts decides which of the page's stores receives it.
import type { GeneratedArtifact, ModelAttribution } from '@/shared/acp/content';
import type { AgentActivityEvent } from '@/shared/acp/notifications';
import type { PermissionOptionKind, ToolCallStatus } from '@/shared/acp/protocol';
import type { SubagentAssociation, SubagentDirectedMessage, SubagentNotification } from '@/shared/acp/subagents';
import type { HarnessMcpConfigView, RestartBlocker } from '@/shared/mcp/config';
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

/** Options are shown in the agent's order, with the agent's labels. Several may be of the same kind. */
export interface ApprovalOption {
  optionId: string;
  kind: PermissionOptionKind;
  label: string;
}

/** What is known about a tool call so far. */
interface KnownToolCall extends Partial<ToolCall> {
  toolCallId: string;
  status?: ToolCallStatus;
}

/** Progress of starting a session in its remote workspace. */
export interface RemoteStartProgress {
  state: 'starting' | 'provisioning';
  step?: 'preparing' | 'cloning' | 'fetching' | 'creating-worktree';
}

/** Fields of each event type, in addition to `type`. */
interface MainEvents {
  // A session's stream and turn
  /** `steerPending`: a steer that the agent hasn't picked up yet. */
  userMessageSent: { sessionId: string; text: string; attachments?: FileAttachment[]; steerPending?: boolean };
  streamStart: { sessionId: string };
  backgroundRunStarted: { sessionId: string; reason: string };
  streamToken: { sessionId: string; messageId: string; token: string; attribution?: ModelAttribution };
  streamEnd: { sessionId: string };
  artifact: { sessionId: string; artifact: GeneratedArtifact; messageId?: string };
  thinkToken: { sessionId: string; messageId: string; token: string };
  thinkDone: { sessionId: string; messageId: string; durationMs?: number };
  toolCall: { sessionId: string } & Omit<KnownToolCall, 'diffs'>;
  /** `restored`: background work that finished while no page was listening, reported once the session is loaded. */
  toolCallUpdate: { sessionId: string; restored?: boolean } & KnownToolCall;
  toolCallResult: { sessionId: string; success: boolean } & Omit<KnownToolCall, 'status'>;
  error: { sessionId: string } & TurnError;
  /**
   * A page that has just loaded is also told when a running activity began (`startedAt`). If that is a compaction whose
   * turn has ended since, `turnEndedAt` says when.
   */
  agentActivity: { sessionId: string; event: AgentActivityEvent; startedAt?: number; turnEndedAt?: number };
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
    /** What the call would change, if its arguments don't say so. */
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
  /** These messages return to the composer, with their attachments. */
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
  /** Sent while a remote session is starting. */
  sessionStartupProgress: { sessionId: string } & RemoteStartProgress;
  /** Status that an agent running in a terminal reports about itself. */
  agentStatus: { sessionId: string; status: AgentStatus };

  // Models, permission modes and commands to choose from, and what is selected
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
  harnessRestartDeferred: { waitsFor: RestartBlocker };
  acpReadiness: { ready: boolean };
  workspaceChanged: { cwd: string };
  /**
   * The branch, the checked-out commit or the fetched refs changed. Here and below, `cwd` is the folder as it was
   * passed to the watch.
   */
  repoStateChanged: { cwd: string };
  /** Paths are relative to the folder and use the platform's separators. Without `paths`, anything may have changed. */
  filesChanged: { cwd: string; paths?: string[] };
  terminalOutput: { sessionId: string; terminalId: string; chunk: string };
  terminalExit: { sessionId: string; terminalId: string; exitCode: number | null; signal: string | null };

  // The user's terminals, by key (shared/utils/ptyKeys.ts)
  /** Output of an agent that runs in its own terminal interface. */
  ptyData: { ptyKey: string; data: string };
  /** Output of a shell. With `replay`, `data` reproduces the whole terminal and replaces what the view shows. */
  terminalData: { ptyKey: string; data: string; replay?: true };
  /** Only sent if the program ended by itself. */
  ptyExit: { ptyKey: string; exitCode?: number; signal?: number };

  // Design
  /** All files that the session has created so far, newest first, and a preview of one of them. */
  artifactChanged: { sessionId?: string | null; artifacts: ArtifactSummary[]; preview: ArtifactPreview | null };

  // Embedded browser views. `sessionId` is the id of the view (`browserViewId`).
  browserLoading: { isLoading: boolean; sessionId: string };
  browserNavState: BrowserNavState & { sessionId: string };

  // Scheduled tasks and skills. Each event contains the whole list.
  scheduledTasksChanged: { tasks: ScheduledTask[] };
  missedRunsChanged: { entries: MissedRunEntry[] };
  /** Includes hidden skills. */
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
    /** These messages contain all that the page has received of the session since it was loaded. */
    isComplete?: boolean;
    /** Only for a remote session: its stored record is sent first, then the full conversation from its workspace. */
    source?: 'record' | 'workspace';
    /** Set if these messages are only the end of a long conversation. `readEarlierMessages` returns the rest. */
    earlierId?: string;
    /** Tool calls that run in the background. After a reload, the page can't know this otherwise. */
    backgroundCallIds?: string[];
  };
  /** The user has opened a session that is still being created for this prompt. */
  showFirstPrompt: { promptId: string; scope: SessionScope; sessionId: string };
  sessionMetasChanged: { sessions: SessionMeta[] };
  sessionsChanged: { projectId: string };
  projectsChanged: object;
  cwd: { sessionId: string; scope: SessionScope; cwd: string };
  navigateToSession: { sessionId: string; scope: SessionScope };
  /** Chosen in a preview's context menu. `contextId` names the preview; the selected text may be missing. */
  copyToChat: { contextId: string; selectionText: string | null };

  // The application
  notify: { level: 'info' | 'warn' | 'error'; message: string };
  authStatusChanged: { status: 'authenticated' | 'unauthenticated' };
  configChanged: object;
  harnessMcpConfigChanged: { view: HarnessMcpConfigView };
  /** `connectorId` is the connector's id in the catalog, here and below. */
  connectorAuthStateChanged: { connectorId: string } & ConnectorAuthState;
  connectorForgetStateChanged: { connectorId: string } & ConnectorForgetState;
  configStatus: {
    configValid: boolean;
    resolvedCliPath?: string;
    launchError?: { reason: 'bundled-harness-missing'; expectedPath: string };
    /** Why the configuration file could not be read, and its path. */
    configError?: string;
    configFile?: string;
  };
  fullscreenChanged: { isFullscreen: boolean };
  appearanceChanged: { appearance: Appearance };
  updateStatus: UpdateStatus;
}

/** An earlier part of a long conversation, directly before the part that was read last. */
export interface EarlierMessages {
  messages: TranscriptItem[];
  hasMore: boolean;
}

export type Appearance = 'dark' | 'light';

export type MainEventType = keyof MainEvents;
/** The event of one type, or a union for several types. */
export type MainEventOf<T extends MainEventType> = { [Type in T]: { type: Type } & MainEvents[Type] }[T];
export type MainEvent = MainEventOf<MainEventType>;

/** Sends an event to the page. Every service of the main process receives this function. */
export type Emit = (event: MainEvent) => void;
