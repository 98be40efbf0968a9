// A conversation as it is stored or rebuilt from a harness log (`ChatMessage`), and as the page receives it
// (`TranscriptItem`).
import type { GeneratedArtifact } from '@/shared/acp/content';
import type { TodoStatus, ToolName } from '@/shared/tools/toolNames';
import type { FileAttachment } from './attachment';
import type { ToolCall, ToolDiff } from './toolCall';

export const LOGGED_STOP_REASONS = ['pending', 'stop', 'length', 'toolUse', 'error', 'aborted', 'deferred'] as const;
/** How the harness's log says that a reply ended. */
export type LoggedStopReason = (typeof LOGGED_STOP_REASONS)[number];

export interface TodoItem {
  id?: number;
  content: string;
  status: TodoStatus;
  activeForm?: string;
  note?: string;
}

/** The todo list after one todo tool call; `scopeKind` "global" is the session-wide list. */
export interface TodoSnapshot {
  scopeKind: string;
  todos: TodoItem[];
}

export interface MessageFeedback {
  sentiment: 'positive' | 'negative';
  reason?: string;
}

// ---- Chat messages

export interface UserChatMessage {
  role: 'user';
  content: string;
  attachments?: FileAttachment[];
  messageId?: string;
  /** Epoch milliseconds. */
  timestamp?: number;
}

/** What the tool has said and changed is in the `ToolChatMessage` that follows. */
export interface ChatToolCall extends Omit<ToolCall, 'content' | 'diffs'> {
  id: string;
}

/** Several assistant messages may share one `messageId`: a reply stored in pieces around its tool calls. */
export interface AssistantChatMessage {
  role: 'assistant';
  /** Null for a stored message that only carries tool calls. */
  content: string | null;
  messageId?: string;
  tool_calls?: ChatToolCall[];
  requestedModelId?: string;
  responseModelId?: string;
  stopReason?: LoggedStopReason;
  feedback?: MessageFeedback;
  timestamp?: number;
}

export interface ToolChatMessage {
  role: 'tool';
  content: string;
  tool_call_id: string;
  name: string;
  success?: boolean;
  /** The structured result, from a harness log. */
  details?: Record<string, unknown>;
  diffs?: ToolDiff[];
  requestedModelId?: string;
  responseModelId?: string;
  timestamp?: number;
}

export type ChatMessage = UserChatMessage | AssistantChatMessage | ToolChatMessage;

// ---- Extra entries: they stand between chat messages and reach the page unchanged

export interface RoutingDecisionItem {
  type: 'routing-decision';
  role: 'routing-decision';
  content: null;
  requestedModelId: string;
  routedModelId: string;
}

export interface ArtifactItem {
  type: 'artifact';
  role: 'artifact';
  content: null;
  artifact: GeneratedArtifact;
}

export type SubagentStatus = 'completed' | 'failed' | 'aborted' | 'running' | 'unknown';

export interface SubagentRecord {
  id: string;
  type: string;
  description: string;
  status: SubagentStatus;
  /** The parent's tool call that started it. */
  toolCallId?: string;
  startedAt?: number;
  completedAt?: number;
  durationMs?: number;
  abortReason?: string;
  result?: string;
  /** Path of the subagent's own harness log. */
  sessionFile?: string;
}

export interface SubagentItem {
  type: 'subagent';
  role: 'subagent';
  content: null;
  subagent: SubagentRecord;
}

export interface CompactionItem {
  type: 'compaction';
  role: 'compaction';
  content: null;
  id: string;
  tokensBefore?: number;
}

export type TranscriptExtra = RoutingDecisionItem | ArtifactItem | SubagentItem | CompactionItem;

/** What a parsed log or a stored conversation is a list of. */
export type ChatEntry = ChatMessage | TranscriptExtra;

// ---- Transcript items

export interface UserTranscriptItem {
  type: 'user';
  content: string;
  attachments?: FileAttachment[];
  messageId?: string;
  timestamp?: number;
}

export interface AssistantTranscriptItem {
  type: 'assistant';
  content: string;
  requestedModelId?: string;
  responseModelId?: string;
  messageId?: string;
  timestamp?: number;
  feedback?: MessageFeedback;
  stopReason?: LoggedStopReason;
}

export interface ToolTranscriptItem extends Omit<ToolCall, 'content'> {
  type: 'tool';
  /** The tool call's id. */
  id: string;
  /** "think" for a thinking block. */
  name: ToolName;
  /** The call's `content`. */
  result: string;
  success?: boolean;
  requestedModelId?: string;
  responseModelId?: string;
  timestamp?: number;
  /** A handed-off call had not finished when the log was read. */
  backgroundRunning?: true;
}

export type TranscriptItem = UserTranscriptItem | AssistantTranscriptItem | ToolTranscriptItem | TranscriptExtra;
