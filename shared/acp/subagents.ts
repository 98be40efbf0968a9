// What the agent reports about its subagents, each of which has a child session.
import { SESSION_UPDATE } from './protocol';

/** A child session as the agent announced it, including later changes. */
export interface SubagentAssociation {
  sessionId: string;
  title?: string;
  cwd?: string;
  /** `state.state` is "running", "idle", "requires_action", "unknown", or a value that newer agents add. */
  state?: { state?: string; [field: string]: unknown };
  capabilities?: unknown;
  [field: string]: unknown;
}

/** An update of a child session, or a message that its parent sent to it. */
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

/** The recipient and the message id, if the notification is a message that its session sends to another session. */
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

/** Removes the fields that describe what the child session is doing right now. */
export function stripCurrentSubagentSnapshot(association: SubagentAssociation): SubagentAssociation {
  const { state: _state, capabilities: _capabilities, ...rest } = association;
  return rest as SubagentAssociation;
}
