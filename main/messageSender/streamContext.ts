// The state of a running turn until its messages are stored.
import type { TurnSnapshot } from '@/main/sessions/sessionStore';
import type { ModelAttribution } from '@/shared/acp/content';
import type { ToolCall } from '@/shared/types/toolCall';

export interface TextSegment {
  type: 'text';
  content: string;
  messageId?: string;
  attribution?: ModelAttribution;
  endedAt: number;
}

/** A tool call, or a thought, which is stored as a call named "think". */
export interface ToolSegment extends ToolCall {
  type: 'tool';
  id: string;
  startedAt: number;
  /** Unset while the call is running. */
  success?: boolean;
  endedAt?: number;
}

/** A steer that the agent has picked up. */
export interface SteerSegment {
  type: 'steer';
  content: string;
  timestamp: number;
}

export type TurnSegment = TextSegment | ToolSegment | SteerSegment;

export interface StreamContext {
  /** The application's session id. */
  id: string;
  acpSessionId: string;
  /** What the turn adds to the stored record: its own messages, beginning with the prompt. */
  snap: TurnSnapshot;
  /** The number of messages in the record before the turn. */
  baselineMessageCount: number;
  /** What has been streamed but isn't part of the snapshot's messages yet. */
  pendingSegments: TurnSegment[];
  /** The agent's text since the last tool call or thought. */
  streamingText: string;
  /** The message id of the latest text. */
  activeMessageId?: string;
  /** The model that wrote this message, as reported with its first text. */
  activeAttribution?: ModelAttribution;
  /** Set once the agent has reported the end of the turn. */
  stopReason?: string;
  /** The turn failed before the agent had answered anything. */
  undelivered: boolean;
}
