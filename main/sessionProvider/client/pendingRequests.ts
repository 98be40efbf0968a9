// The agent's open requests, which wait for the user. They can also end without an answer: when a subagent stops, a
// session is closed or the connection is lost.
import type {
  AcpRequestHandler,
  CancelledPermissions,
  ElicitationParams,
  ElicitationReply,
  SessionCallbacks,
} from '../types';
import type { StreamCallbackRouter } from './streamRouter';
import type { SubagentRegistry } from './subagentRegistry';
import type { SubagentRequestLifecycle } from './subagentReplay';

/** A question of the agent that stays open until it is answered. */
export interface WaitingElicitation {
  resolve(reply: ElicitationReply): void;
  reject(error: Error): void;
  /** The session that asked; for a subagent, its own id. */
  acpSessionId: string;
  /** Its turn has ended. The question can still be answered, but no longer counts as work. */
  stale?: boolean;
  /** The original question, so that it can be shown again. */
  params: ElicitationParams;
}

/** The state that a provider keeps for its connection. It outlives the connection. */
export interface AcpClientDeps {
  requestHandlersBySession: Map<string, AcpRequestHandler>;
  callbacks: SessionCallbacks;
  streamRouter: StreamCallbackRouter;
  subagents: SubagentRegistry;
  subagentReplay: SubagentRequestLifecycle;
  elicitationResolvers: Map<string, WaitingElicitation>;
  /** Resolves when the session has its first request handler. Unset if no request can arrive before that. */
  whenAttached?: Promise<void>;
  /** Whether the user has stopped the session's turn, but the agent may not have noticed it yet. */
  isStopped(sessionId: string): boolean;
  /** Set while it isn't known whether the agent's updates are new or repeat the history. */
  heldUpdates?: HeldUpdate[];
}

export interface HeldUpdate {
  /** The text of the prompt or steer that this update repeats, if any. */
  prompt: string | undefined;
  deliver(): void;
}

/** Removes an entry before it is settled, so that it can't be settled twice. */
export function takeElicitation({ elicitationResolvers }: AcpClientDeps, id: string): WaitingElicitation | undefined {
  const entry = elicitationResolvers.get(id);
  elicitationResolvers.delete(id);
  return entry;
}

/** Returns the top-level session: for a subagent its parent, otherwise the session itself. */
export const parentOf = ({ subagents }: AcpClientDeps, sessionId: string): string =>
  subagents.getParentSessionId(sessionId) ?? sessionId;

/** Rejects all open questions, or those of one session, removes them from the screen and returns their number. */
export function rejectElicitations(deps: AcpClientDeps, error: Error, acpSessionId?: string): number {
  const questions = [...deps.elicitationResolvers].filter(
    ([, entry]) => acpSessionId === undefined || entry.acpSessionId === acpSessionId,
  );
  for (const [id, entry] of questions) {
    takeElicitation(deps, id)?.reject(error);
    deps.callbacks.onElicitationCancelled(parentOf(deps, entry.acpSessionId), id, entry.params.subagentSessionId);
  }
  return questions.length;
}

// ---- Cancelling what waits for the user

/** Reports the cancelled permission requests of `session`, and reports them again for the subagents they link to. */
export function reportCancelledPermissions(
  callbacks: SessionCallbacks,
  { toolCallIds, childToolCallIds }: CancelledPermissions,
  parent: string,
  session = parent,
): void {
  if (toolCallIds.length === 0) return;
  if (session === parent) callbacks.onPermissionRequestsCancelled?.(parent, toolCallIds);
  else callbacks.onPermissionRequestsCancelled?.(parent, toolCallIds, session);
  for (const [child, ids] of childToolCallIds) {
    if (child !== session) callbacks.onPermissionRequestsCancelled?.(parent, ids, child);
  }
}

/** `session` is the parent itself or one of its subagents. */
export function cancelElicitations(deps: AcpClientDeps, parent: string, session = parent): void {
  for (const [requestId, entry] of [...deps.elicitationResolvers]) {
    if (entry.acpSessionId !== session) continue;
    takeElicitation(deps, requestId)?.resolve({ cancelled: true });
    deps.callbacks.onElicitationCancelled(parent, requestId, session === parent ? undefined : session);
  }
}

/** Cancels the permission requests of `session`, which is the parent itself or one of its subagents. */
export function cancelPermissions(deps: AcpClientDeps, parent: string, session: string, toolCallId?: string): void {
  const cancelled = deps.requestHandlersBySession.get(parent)?.cancelPermissionRequests(session, toolCallId);
  if (cancelled) reportCancelledPermissions(deps.callbacks, cancelled, parent, session);
}

/** `session` is the parent itself or one of its subagents. */
export function cancelSessionRequests(deps: AcpClientDeps, parent: string, session: string): void {
  cancelPermissions(deps, parent, session);
  if (session !== parent) cancelElicitations(deps, parent, session);
}

/** Leaves the parent's own questions open: the code that closes the session rejects them. */
export function cancelSessionTreeRequests(deps: AcpClientDeps, parent: string): void {
  for (const session of [parent, ...deps.subagents.childSessionIds(parent)])
    cancelSessionRequests(deps, parent, session);
}

export function cancelAllSessionTreeRequests(deps: AcpClientDeps): void {
  const { subagents, requestHandlersBySession, elicitationResolvers } = deps;
  const asking = [...elicitationResolvers.values()].map(({ acpSessionId }) => parentOf(deps, acpSessionId));
  for (const parent of new Set([...requestHandlersBySession.keys(), ...subagents.parentSessionIds, ...asking])) {
    cancelSessionTreeRequests(deps, parent);
  }
}
