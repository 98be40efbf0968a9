// The contents of a session store: one `SessionViewState` for each session that the page has used, and the rows of its
// timeline. Records are immutable, so every change replaces them.
import type { StoreApi } from 'zustand';
import type { MainEvent, MainEventOf } from '@/bridge/events';
import type { GeneratedArtifact } from '@/shared/acp/content';
import type { FileAttachment } from '@/shared/types/attachment';
import type { QueuedMessage, SessionScope, SessionUsage } from '@/shared/types/session';
import type { ToolCall } from '@/shared/types/toolCall';
import type { MessageFeedback, LoggedStopReason, SubagentRecord, TodoItem } from '@/shared/types/transcript';
import type { TurnError } from '@/shared/types/turnError';
import type { LaunchChoices, SubmittedPrompt } from './drafts';
import type { RowMap } from './rowMap';

export type Sentiment = MessageFeedback['sentiment'];

export interface UserTimelineMessage {
  id: string;
  role: 'user';
  text: string;
  /** Epoch milliseconds, like every time here. Missing only in loaded messages without a time. */
  createdAt?: number;
  attachments?: FileAttachment[];
  /** A steer that the agent has not picked up yet. */
  steerPending?: true;
}

export interface AssistantTimelineMessage {
  id: string;
  role: 'assistant';
  text: string;
  createdAt?: number;
  requestedModelId?: string;
  responseModelId?: string;
  /** Only in loaded messages. */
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
  /** Empty until the tool has produced output. */
  content: string;
  status: ToolStateStatus;
  /** Set if the call was handed off and outlived the turn that started it. */
  backgrounded?: boolean;
  createdAt?: number;
}

export interface RoutingDecision {
  requestedModelId: string;
  routedModelId: string;
}

/** One row of a conversation. `id` is the row's key in the collection for its kind. */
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
  /** The text of a compaction's failure, which is shown together with this one. */
  displacedDetail?: string;
}

/** A retry, as the agent reported it. */
export interface RetryActivity {
  startedAt: number;
  attempt?: number;
  maxAttempts?: number;
  errorMessage?: string;
  /** The retry is for the summary of a compaction. */
  fromCompaction?: true;
  [field: string]: unknown;
}

export interface TurnActivity {
  retry?: RetryActivity;
  /** `turnEndedAt` is set if the compaction has outlasted its turn. */
  compaction?: { reason?: string; startedAt: number; turnEndedAt?: number };
}

export type StartupProgress = Omit<MainEventOf<'sessionStartupProgress'>, 'type' | 'sessionId'> & { since: number };

/** A background command that finished. */
export interface BackgroundSettle {
  command: string;
  status: 'done' | 'error';
}

export interface SessionViewState {
  sessionId: string;

  // The conversation. A component that renders one row reads it with `useSessionRow`.
  messages: RowMap<TimelineMessage>;
  thoughts: RowMap<ThoughtState>;
  toolCalls: RowMap<ToolCallState>;
  /** Keyed by "artifact:" and the URI. */
  artifacts: RowMap<GeneratedArtifact>;
  /** Keyed by "subagent:" and the subagent's id. */
  subagents: RowMap<SubagentRecord>;
  timeline: readonly TimelineItem[];
  /** Set once a transcript has loaded. An empty timeline then means an empty session, not one that is still loading. */
  timelineHydrated?: boolean;
  /** Set while only the end of a long conversation is loaded. The main process returns the rest for this id. */
  earlierId?: string;
  /** Increases whenever something streams in, so that the view follows the end of the conversation. */
  scrollSignal: number;
  /** Updates of restored tool calls that arrived before their conversation. */
  pendingRestoredToolCallUpdates: readonly MainEventOf<'toolCallUpdate'>[];

  // The turn
  streamPhase: StreamPhase;
  /** The user has sent a message whose turn has not ended yet. */
  awaitingResponse: boolean;
  streamStartedAt?: number;
  streamingMessageId?: string;
  /** Index of the turn's first row. */
  turnStartIndex?: number;
  /** Part of the reply has arrived. */
  turnReplied?: boolean;
  turnActivity?: TurnActivity;
  error?: ShownTurnError;
  /** The user has dismissed the last turn's failure, which the agent's log still contains. */
  errorDismissed?: boolean;
  ratableMessageId?: string;
  startupProgress?: StartupProgress;
  startupFailed?: boolean;
  /** The last turn stopped because sign-in is needed. */
  authRequired?: boolean;
  /**
   * The queue continues after the next sign-in, because the last turn stopped for the lack of one. Unlike `authRequired`,
   * this isn't set if only a change of the settings was refused, and it stays until the next turn.
   */
  isQueueDueAfterSignIn?: true;

  // Requests that wait for the user
  needsInput: boolean;
  /** In the order in which they arrived. The first one is on screen. */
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
  /** The draft contains a prompt that was refused. */
  draftRecovered?: boolean;
  queuedMessages: readonly QueuedMessage[];
  /** The stored queue has arrived since the page was loaded. */
  isQueueKnown?: true;
  /** The queue continues as soon as it arrives, because a turn has ended well. */
  isDrainDue?: true;
  /** The queue position of a prompt that was taken out for editing. */
  queueEditIndex?: number;

  // Compaction and background work
  pendingCompaction?: { startedAt: number };
  compactionAbortRequested?: true;
  /** Background commands that have finished since the last unprompted turn began. */
  pendingBackgroundSettles?: readonly BackgroundSettle[];
  /** The finished commands that started the current unprompted turn, and the index of its first row. */
  backgroundWakeCommands?: readonly BackgroundSettle[];
  backgroundWakeStartIndex?: number;

  todos?: readonly TodoItem[];
  todosCollapsed: boolean;
  cwd?: string;
  usage?: SessionUsage;
}

/** The collections that timeline rows refer to. */
export const ROW_COLLECTIONS = ['messages', 'thoughts', 'toolCalls', 'artifacts', 'subagents'] as const;
export type RowCollection = (typeof ROW_COLLECTIONS)[number];
export type LoadedCollections = Pick<SessionViewState, RowCollection | 'timeline'>;
export type RowOf<C extends RowCollection> = SessionViewState[C] extends RowMap<infer Row> ? Row : never;

export interface SessionStoreValues {
  scope: SessionScope;
  /**
   * Records are created when they are first needed and kept until the page is reloaded. Drafts for new sessions have
   * records too.
   */
  sessions: Readonly<Record<string, SessionViewState>>;
  activeSessionId?: string;
  /** The active session, if it was selected only because there was no better choice. */
  fallbackSessionId?: string;
  /** The sessions that are open as tabs. */
  openIds: readonly string[];
  /** The sessions of all modes in which a turn is running. */
  streamingSessionIds: readonly string[];
  /** The composer for a new session is shown instead of a session. */
  isComposingNew: boolean;
  /** The prompts whose sessions are being created. */
  firstPrompts: readonly FirstPrompt[];
}

/** Doesn't change after the user has sent it, whatever happens in its composer. */
export interface FirstPrompt extends SubmittedPrompt {
  draftId: string;
  /** The session will replace the composer. False once the user has begun another new session. */
  ownsComposer: boolean;
  /** The message that shows the prompt in its unfinished session, which the user may have opened. */
  bubble?: { sessionId: string; id: string };
}

export interface AddUserMessageOptions {
  attachments?: readonly FileAttachment[];
  steerPending?: boolean;
}

/** A prompt that was refused, and its bubble. */
export interface BouncedDraft {
  prompt: string;
  attachments: readonly FileAttachment[];
  bubbleId?: string;
}

/** A stored file, or why there is none. If it is mentioned, the text contains its path instead. */
export type Arrival = FileAttachment | 'mentioned' | 'failed';

/** Unless stated otherwise, an action does nothing if the store doesn't contain the session. */
export interface SessionStoreActions {
  // The queue. Every change is written to the session's record.
  enqueueMessage(sessionId: string, message: QueuedMessage): void;
  deleteQueuedMessage(sessionId: string, messageId: string): void;
  /** Moves the prompt to the composer, before any text that is already there, and remembers its place in the queue. */
  popQueuedMessageForEdit(sessionId: string, messageId: string): QueuedMessage | undefined;
  /** Removes the prompt from the queue, to steer the running turn with it. */
  promoteQueuedMessage(sessionId: string, messageId: string): QueuedMessage | undefined;
  /** Returns a prompt that could not be sent to its place in the queue. */
  restoreQueuedMessage(sessionId: string, message: QueuedMessage, index: number, editSlotShifted: boolean): void;
  consumeQueueEditIndex(sessionId: string): void;
  /** Continues the queue after a prompt could not be delivered. */
  restartQueueDrain(sessionId: string): void;

  setActiveSession(sessionId?: string | null, options?: { fallback?: boolean }): void;
  /** What the user types and chooses from now on belongs to another session than those that are being created. */
  startComposingNew(): void;
  /** Takes the prompt out of the composer for a new session, which must contain one. */
  submitFirstPrompt(draftId: string): FirstPrompt;
  /** Shows the prompt as a message in its unfinished session. */
  showFirstPrompt(promptId: string, sessionId: string): void;
  /**
   * Call this when the session exists. If the prompt is then sent there, it is shown like any other message. Returns false
   * if the user has stopped the prompt.
   */
  hideFirstPrompt(promptId: string): boolean;
  /** The user has stopped an unfinished session. Its prompt moves to the composer there and isn't sent. */
  stopFirstPrompt(sessionId: string): void;
  /** The session could not be created. Its prompt returns to the composer, unless the user has stopped it. */
  returnFirstPrompt(promptId: string): void;
  /** Call this when the session has replaced the composer or could not be created. */
  forgetFirstPrompt(promptId: string): void;

  setDraft(sessionId: string, text: string): void;
  addAttachment(sessionId: string, attachment: FileAttachment): void;
  /** Call this when an arriving file has been stored, or can't be. Does nothing if the user has removed it. */
  settleAttachment(id: string, arrival: Arrival): void;
  /** `key` is the attachment's `attachmentKey`. */
  removeAttachment(sessionId: string, key: string): void;
  /** Clears the text, the attachments and the choices. */
  discardDraft(sessionId: string): void;
  /**
   * Moves a draft to another composer, before any text that was typed there. Creates the target's record if it is
   * missing.
   */
  moveDraft(fromId: string, toId: string): void;
  choose(draftId: string, choices: LaunchChoices): void;

  /** The user has signed in, so the queues continue. */
  authLoginSucceeded(): void;
  /** A status check found that the user is signed in. */
  authReReadAuthenticated(): void;

  /** Creates the record if it is missing. Returns the id of the message. */
  addUserMessage(sessionId: string, text: string, options?: AddUserMessageOptions): string;
  dropUndeliverableMessage(sessionId: string, messageId?: string): void;
  recoverBouncedDraft(sessionId: string, bounced: BouncedDraft): void;

  /** Removes an answered request, by default the one on screen. */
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
export type StoreAccess = Pick<StoreApi<SessionStoreState>, 'getState' | 'setState'>;
