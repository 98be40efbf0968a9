// One running turn, as it is held until its messages are stored.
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

/** A tool call, or a thought under the name "think". */
export interface ToolSegment extends ToolCall {
  type: 'tool';
  id: string;
  startedAt: number;
  /** Unset while the call runs. */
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
  /** What the turn writes onto the stored record: its own messages, the prompt first. */
  snap: TurnSnapshot;
  /** Messages that the record held before the turn. */
  baselineMessageCount: number;
  abortSignal: { aborted: boolean };
  /** Streamed, but not among the snapshot's messages yet. */
  pendingSegments: TurnSegment[];
  /** The agent's text since the last tool call or thought. */
  streamingText: string;
  /** Message id of the latest text. */
  activeMessageId?: string;
  /** Which model that message comes from; its first words say so. */
  activeAttribution?: ModelAttribution;
  /** Taken by the harness, not yet by the agent. */
  steerPrompts: PendingSteer[];
  /** Turn sequence number. */
  startedAt: number;
  /** The harness asked for a sign-in. */
  authRequired: boolean;
  /** The turn failed before the agent had said anything. */
  undelivered: boolean;
}

/** A send that has not returned. */
export interface PendingSend {
  /** Set by a stop that finds no turn: during the start, or while the end waits for a restart of the harness. */
  abort: AbortController;
  /** Completes when the session is free for the next send. */
  ended: Promise<void>;
  /** No composer is left to take the prompt back, so the record keeps it, also without an answer. */
  isComposerGone?: boolean;
  /** Set while the send keeps restarts of the harness away; its turn then does that by itself. */
  allowRestarts?(): void;
  /** Chosen by the user since the send began; wins over what the send came with. */
  modelId?: string;
  permissionMode?: PermissionMode;
}
