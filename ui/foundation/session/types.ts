// What a session store holds: one `SessionViewState` for each session that the page has touched, and the rows of its
// timeline. Records are replaced, never changed.
import type { MainEvent, MainEventOf } from '@/bridge/events';
import type { GeneratedArtifact } from '@/shared/acp/content';
import type { FileAttachment } from '@/shared/types/attachment';
import type { QueuedMessage, SessionScope, SessionUsage } from '@/shared/types/session';
import type { ToolCall } from '@/shared/types/toolCall';
import type { MessageFeedback, LoggedStopReason, SubagentRecord, TodoItem } from '@/shared/types/transcript';
import type { TurnError } from '@/shared/types/turnError';
import type { LaunchChoices } from './drafts';
import type { RowMap } from './rowMap';

export type Sentiment = MessageFeedback['sentiment'];

export interface UserTimelineMessage {
  id: string;
  role: 'user';
  text: string;
  /** Epoch milliseconds, like every time here; absent only for loaded messages without one. */
  createdAt?: number;
  attachments?: FileAttachment[];
  /** A steer that the agent has not taken up yet. */
  steerPending?: true;
}

export interface AssistantTimelineMessage {
  id: string;
  role: 'assistant';
  text: string;
  createdAt?: number;
  requestedModelId?: string;
  responseModelId?: string;
  /** Loaded messages only. */
  stopReason?: LoggedStopReason;
  ratedSentiment?: Sentiment;
}

export type TimelineMessage = UserTimelineMessage | AssistantTimelineMessage;

export interface ThoughtState {
  messageId: string;
  text: string;
  done: boolean;
  durationMs?: number;
  createdAt?: number;
}

export type ToolStateStatus = 'pending' | 'running' | 'done' | 'error';

export interface ToolCallState extends ToolCall {
  id: string;
  /** Empty until the tool has said something. */
  content: string;
  status: ToolStateStatus;
  /** A handed-off call that outlived the turn that started it. */
  backgrounded?: boolean;
  createdAt?: number;
}

export interface RoutingDecision {
  requestedModelId: string;
  routedModelId: string;
}

/** One row of a conversation; `id` is the key in the collection that its kind names. */
export type TimelineItem =
  | { kind: 'user-message'; id: string; steerPending: boolean }
  | { kind: 'assistant-message' | 'thought' | 'tool' | 'artifact' | 'subagent'; id: string }
  | { kind: 'routing-decision'; id: string; decision: RoutingDecision }
  | { kind: 'compaction'; id: string; tokensBefore?: number };

export type StreamPhase = 'idle' | 'streaming' | 'cancelling';

export type ApprovalRequest = MainEventOf<'requestApproval'>;
export type ElicitationRequest = MainEventOf<'elicitationRequest'>;

/** A turn's failure as the page shows it. */
export interface ShownTurnError extends TurnError {
  /** The text of a compaction's failure that this one hides. */
  displacedDetail?: string;
}

/** A retry as the agent announced it. */
export interface RetryActivity {
  startedAt: number;
  attempt?: number;
  maxAttempts?: number;
  errorMessage?: string;
  /** It is a compaction's summary that is tried again. */
  fromCompaction?: true;
  [field: string]: unknown;
}

export interface TurnActivity {
  retry?: RetryActivity;
  compaction?: { reason?: string; startedAt: number };
}

export type StartupProgress = Omit<MainEventOf<'sessionStartupProgress'>, 'type' | 'sessionId'> & { since: number };

/** A background command that finished. */
export interface BackgroundSettle {
  command: string;
  status: 'done' | 'error';
}

export interface SessionViewState {
  sessionId: string;

  // The conversation. A component that draws one row reads it with `useSessionRow`.
  messages: RowMap<TimelineMessage>;
  thoughts: RowMap<ThoughtState>;
  toolCalls: RowMap<ToolCallState>;
  /** By "artifact:" and the URI. */
  artifacts: RowMap<GeneratedArtifact>;
  /** By "subagent:" and the subagent's id. */
  subagents: RowMap<SubagentRecord>;
  timeline: readonly TimelineItem[];
  /** Filled from a loaded transcript: an empty timeline then means an empty session, not one that still loads. */
  timelineHydrated?: boolean;
  /** While only the end of a long conversation is there: the id by which the main process gives the rest. */
  earlierId?: string;
  /** Goes up with everything that streams in; the conversation follows its end by it. */
  scrollSignal: number;
  /** Updates of restored tool calls that came before their conversation. */
  pendingRestoredToolCallUpdates: readonly MainEventOf<'toolCallUpdate'>[];

  // The turn
  streamPhase: StreamPhase;
  /** A user's message was added and its turn has not ended. */
  awaitingResponse: boolean;
  streamStartedAt?: number;
  streamingMessageId?: string;
  /** Index of the turn's first row. */
  turnStartIndex?: number;
  /** A word of the reply has come. */
  turnReplied?: boolean;
  turnActivity?: TurnActivity;
  error?: ShownTurnError;
  /** The user has put the last turn's failure away; the agent's log still tells of it. */
  errorDismissed?: boolean;
  ratableMessageId?: string;
  startupProgress?: StartupProgress;
  startupFailed?: boolean;
  /** The last turn stopped because sign-in is needed. */
  authRequired?: boolean;

  // What waits for the user
  needsInput: boolean;
  /** In the order in which they came; the first one shows. */
  pendingApprovals: readonly ApprovalRequest[];
  pendingElicitations: readonly ElicitationRequest[];
  /** The first of `pendingApprovals`. */
  pendingApproval?: ApprovalRequest;
  /** The first of `pendingElicitations`. */
  pendingElicitation?: ElicitationRequest;

  // The composer
  draft: string;
  attachments: readonly FileAttachment[];
  /** Set only in drafts for new sessions. */
  choices?: LaunchChoices;
  /** A prompt that was refused waits in the draft. */
  draftRecovered?: boolean;
  queuedMessages: readonly QueuedMessage[];
  /** Where a queued prompt goes back that was taken out for editing. */
  queueEditIndex?: number;

  // Steers whose place is not settled yet
  /** Sent, and not answered. */
  pendingSteerSubmissions: readonly string[];
  /** Echoed by the agent before they had a bubble. */
  pendingSteerAcks: readonly string[];
  /** Given back by the agent before they had a bubble. */
  droppedSteerSubmissions: readonly string[];

  // Compaction and background work
  pendingCompaction?: { startedAt: number };
  compactionAbortRequested?: true;
  /** Finished since the last run began. */
  pendingBackgroundSettles?: readonly BackgroundSettle[];
  /** What woke the agent for the current run, and the index of that run's first row. */
  backgroundWakeCommands?: readonly BackgroundSettle[];
  backgroundWakeStartIndex?: number;

  todos?: readonly TodoItem[];
  todosCollapsed: boolean;
  cwd?: string;
  usage?: SessionUsage;
}

/** The collections of a session that timeline rows point into. */
export const ROW_COLLECTIONS = ['messages', 'thoughts', 'toolCalls', 'artifacts', 'subagents'] as const;
export type RowCollection = (typeof ROW_COLLECTIONS)[number];
export type LoadedCollections = Pick<SessionViewState, RowCollection | 'timeline'>;
export type RowOf<C extends RowCollection> = SessionViewState[C] extends RowMap<infer Row> ? Row : never;

export interface SessionStoreValues {
  scope: SessionScope;
  /** Records come with the first need and stay as long as the page. Drafts for new sessions have records too. */
  sessions: Readonly<Record<string, SessionViewState>>;
  activeSessionId?: string;
  /** The active session, when it was selected for want of another. */
  fallbackSessionId?: string;
  /** The sessions that are open as tabs. */
  openIds: readonly string[];
  /** Those in which a turn runs, in every mode. */
  streamingSessionIds: readonly string[];
  /** The composer for a new session shows instead of a session. */
  isComposingNew: boolean;
}

export interface AddUserMessageOptions {
  attachments?: readonly FileAttachment[];
  steerPending?: boolean;
}

/** A prompt that was refused, and the bubble that it had. */
export interface BouncedDraft {
  prompt: string;
  attachments: readonly FileAttachment[];
  bubbleId?: string;
}

/** Unless said otherwise, an action on a session that the store does not hold changes nothing. */
export interface SessionStoreActions {
  // The queue. Every change of it is written to the session's record.
  enqueueMessage(sessionId: string, message: QueuedMessage): void;
  deleteQueuedMessage(sessionId: string, messageId: string): void;
  /** Puts the prompt into the composer, ahead of what stands there, and keeps its place in the queue. */
  popQueuedMessageForEdit(sessionId: string, messageId: string): QueuedMessage | undefined;
  /** Takes the prompt out, to steer it into the running turn. */
  promoteQueuedMessage(sessionId: string, messageId: string): QueuedMessage | undefined;
  /** Takes a failed promotion back. */
  restoreQueuedMessage(sessionId: string, message: QueuedMessage, index: number, editSlotShifted: boolean): void;
  consumeQueueEditIndex(sessionId: string): void;
  /** After a send that could not be delivered: the queue goes on. */
  restartQueueDrain(sessionId: string): void;

  setActiveSession(sessionId?: string | null, options?: { fallback?: boolean }): void;
  startComposingNew(): void;

  setDraft(sessionId: string, text: string): void;
  addAttachment(sessionId: string, attachment: FileAttachment): void;
  removeAttachment(sessionId: string, path: string): void;
  /** Clears the text, the attachments and the choices. */
  discardDraft(sessionId: string): void;
  /** Moves a draft to another composer, ahead of what was typed there. Creates the target's record if it is missing. */
  moveDraft(fromId: string, toId: string): void;
  choose(draftId: string, choices: LaunchChoices): void;

  /** The user signed in: the queues go on. */
  authLoginSucceeded(): void;
  /** The user turned out to be signed in. */
  authReReadAuthenticated(): void;

  /** Makes the record when it is missing. `lastTimelineMessageId` then gives the bubble's id. */
  addUserMessage(sessionId: string, text: string, options?: AddUserMessageOptions): void;
  dropUndeliverableMessage(sessionId: string, messageId?: string): void;
  recoverBouncedDraft(sessionId: string, bounced: BouncedDraft): void;
  /** Makes the record when it is missing. */
  trackSteerSubmit(sessionId: string, text: string): void;
  /** The request ended without a bubble. */
  dropSteerSubmit(sessionId: string, text: string): void;

  /** Takes an answered request away, by default the one that shows. */
  clearApproval(sessionId: string, approvalKey?: string): void;
  clearElicitation(sessionId: string, requestId?: string): void;

  setTodosCollapsed(sessionId: string, collapsed: boolean): void;
  dismissError(sessionId: string): void;
  setPendingCompaction(sessionId: string, pending: boolean): void;
  setCompactionFailure(sessionId: string, text: string): void;
  markCompactionAbortRequested(sessionId: string): void;
  setRatedSentiment(sessionId: string, messageId: string, sentiment: Sentiment): void;

  applyEvent(event: MainEvent): void;
}

export type SessionStoreState = SessionStoreValues & SessionStoreActions;
