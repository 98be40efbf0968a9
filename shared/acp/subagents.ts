// What the harness tells of the child sessions (subagents) that a session's agent starts.
import { SESSION_UPDATE } from './protocol';

/** A child as the harness announced it, and every later change of that. */
export interface SubagentAssociation {
  sessionId: string;
  title?: string;
  cwd?: string;
  /** What it does now; its `state` is "running", "idle", "requires_action", "unknown", or a newer word. */
  state?: { state?: string; [field: string]: unknown };
  capabilities?: unknown;
  [field: string]: unknown;
}

/** One session update of a child, or a message that its parent sent it. */
export interface SubagentNotification {
  sessionId: string;
  update: { sessionUpdate: string; [field: string]: unknown };
}

export interface SubagentDirectedMessage {
  childSessionId: string;
  sourceMessageId: string;
}

export const subagentDirectedMessageKey = ({ childSessionId, sourceMessageId }: SubagentDirectedMessage): string =>
  JSON.stringify([childSessionId, sourceMessageId]);

/** The receiver and the message id, when a notification is a message that its own session sends to another. */
export function readSubagentDirectedMessage({
  sessionId,
  update,
}: SubagentNotification): SubagentDirectedMessage | undefined {
  if (update.sessionUpdate !== SESSION_UPDATE.sessionMessage || update.senderSessionId !== sessionId) return undefined;
  const { recipientSessionId, messageId } = update;
  if (typeof recipientSessionId !== 'string' || !recipientSessionId) return undefined;
  if (typeof messageId !== 'string' || !messageId) return undefined;
  return { childSessionId: recipientSessionId, sourceMessageId: messageId };
}

/** An announcement without the fields that tell what the child does right now. */
export function stripCurrentSubagentSnapshot(association: SubagentAssociation): SubagentAssociation {
  const { state: _state, capabilities: _capabilities, ...rest } = association;
  return rest as SubagentAssociation;
}
