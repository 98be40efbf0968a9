// The state of a running turn until its messages are stored.
import type { TurnSnapshot } from '@/main/sessions/sessionStore';
import type { ModelAttribution } from '@/shared/acp/content';
import type { FileAttachment } from '@/shared/types/attachment';
import type { PermissionMode } from '@/shared/types/session';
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

export type TurnSegment = TextSegment | ToolSegment;

export interface PendingSteer {
  text: string;
  attachments: FileAttachment[];
}

export interface StreamContext {
  /** The application's session id. */
  id: string;
  acpSessionId: string;
  /** What the turn adds to the stored record: its own messages, beginning with the prompt. */
  snap: TurnSnapshot;
  /** The number of messages in the record before the turn. */
  baselineMessageCount: number;
  abortSignal: { aborted: boolean };
  /** What has been streamed but isn't part of the snapshot's messages yet. */
  pendingSegments: TurnSegment[];
  /** The agent's text since the last tool call or thought. */
  streamingText: string;
  /** The message id of the latest text. */
  activeMessageId?: string;
  /** The model that wrote this message, as reported with its first text. */
  activeAttribution?: ModelAttribution;
  /** Steers that the agent has accepted, but not picked up in its work yet. */
  steerPrompts: PendingSteer[];
  /** A number from `nextTurnSeq`, not a time. Steers with a smaller number belong to an earlier turn. */
  startedAt: number;
  /** The agent requires the user to sign in. */
  authRequired: boolean;
  /** The turn failed before the agent had answered anything. */
  undelivered: boolean;
}

/** A send that has not returned yet. */
export interface PendingSend {
  /**
   * Aborted if the user stops the session while it has no turn to cancel: during the start, or while the end of a turn
   * waits for a restart of the agent.
   */
  abort: AbortController;
  /** Resolves when the session is free for the next send. */
  ended: Promise<void>;
  /** No composer is left to take the prompt back, so the prompt stays in the record even if it was never answered. */
  isComposerGone?: boolean;
  /** Allows restarts of the agent again. Set while the send prevents them; as soon as the turn runs, the turn does. */
  allowRestarts?(): Promise<void>;
  /** Chosen by the user after the send began; takes precedence over the values that were sent. */
  modelId?: string;
  permissionMode?: PermissionMode;
}
