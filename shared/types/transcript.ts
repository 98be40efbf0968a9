// A conversation in two forms: as stored or read from the agent's log (`ChatMessage`), and as the page receives it
// (`TranscriptItem`).
import type { GeneratedArtifact } from '@/shared/acp/content';
import type { TodoStatus, ToolName } from '@/shared/tools/toolNames';
import type { FileAttachment } from './attachment';
import type { ToolCall, ToolDiff } from './toolCall';

export const LOGGED_STOP_REASONS = ['pending', 'stop', 'length', 'toolUse', 'error', 'aborted', 'deferred'] as const;
/** How a reply ended, according to the agent's log. */
export type LoggedStopReason = (typeof LOGGED_STOP_REASONS)[number];

export interface TodoItem {
  id?: number;
  content: string;
  status: TodoStatus;
  activeForm?: string;
  note?: string;
}

/** The todo list after a call of a todo tool. The session-wide list has the `scopeKind` "global". */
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

/** The call's output and diffs are in the `ToolChatMessage` that follows. */
export interface ChatToolCall extends Omit<ToolCall, 'content' | 'diffs'> {
  id: string;
}

/** What is known about a reply besides its content. */
export interface ReplyDetails {
  messageId?: string;
  requestedModelId?: string;
  responseModelId?: string;
  stopReason?: LoggedStopReason;
  feedback?: MessageFeedback;
  timestamp?: number;
}

/** Several assistant messages may have the same `messageId`: a reply is stored in parts around its tool calls. */
export interface AssistantChatMessage extends ReplyDetails {
  role: 'assistant';
  /** Null if the stored message only contains tool calls. */
  content: string | null;
  tool_calls?: ChatToolCall[];
}

export interface ToolChatMessage {
  role: 'tool';
  content: string;
  tool_call_id: string;
  name: string;
  success?: boolean;
  /** The structured result, from the agent's log. */
  details?: Record<string, unknown>;
  diffs?: ToolDiff[];
  requestedModelId?: string;
  responseModelId?: string;
  timestamp?: number;
}

export type ChatMessage = UserChatMessage | AssistantChatMessage | ToolChatMessage;

// ---- Additional entries between chat messages, which reach the page unchanged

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
  /** The tool call of the parent session that started the subagent. */
  toolCallId?: string;
  startedAt?: number;
  completedAt?: number;
  durationMs?: number;
  abortReason?: string;
  result?: string;
  /** Path of the subagent's own log. */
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

/** An entry of a parsed log or a stored conversation. */
export type ChatEntry = ChatMessage | TranscriptExtra;

// ---- Transcript items

export interface UserTranscriptItem {
  type: 'user';
  content: string;
  attachments?: FileAttachment[];
  messageId?: string;
  timestamp?: number;
}

export interface AssistantTranscriptItem extends ReplyDetails {
  type: 'assistant';
  content: string;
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
  /** The call continues in the background and had not finished when the log was read. */
  backgroundRunning?: true;
}

export type TranscriptItem = UserTranscriptItem | AssistantTranscriptItem | ToolTranscriptItem | TranscriptExtra;
