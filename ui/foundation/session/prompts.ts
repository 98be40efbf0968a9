// Requests from a session's agent: permissions and questions. Several may wait at the same time. They are shown one
// after the other in the order in which they arrived, so that each can be answered.
import type { ApprovalRequest, ElicitationRequest, SessionViewState } from './types';

type Prompts = Partial<Pick<SessionViewState, 'pendingApprovals' | 'pendingElicitations'>>;

/** The first request of each list is the one on screen. */
function withPrompts(session: SessionViewState, prompts: Prompts): SessionViewState {
  const { pendingApprovals, pendingElicitations } = { ...session, ...prompts };
  return {
    ...session,
    pendingApprovals,
    pendingElicitations,
    pendingApproval: pendingApprovals[0],
    pendingElicitation: pendingElicitations[0],
    needsInput: pendingApprovals.length + pendingElicitations.length > 0,
  };
}

/** A request that is repeated keeps its place. */
function withRequest<T>(waiting: readonly T[], request: T, key: (request: T) => string): readonly T[] {
  const index = waiting.findIndex((other) => key(other) === key(request));
  return index < 0 ? [...waiting, request] : waiting.with(index, request);
}

/** Identifies a request, because several may concern the same tool call. */
export const approvalKey = ({ approvalId, toolCallId }: ApprovalRequest): string => approvalId ?? toolCallId;

/** The agent may send only the id of a call that it has already described. The user must still see what they allow. */
function described(request: ApprovalRequest, { toolCalls }: SessionViewState): ApprovalRequest {
  const { toolCallId, args = {}, diffs, name = 'other' } = request;
  const call = toolCalls.get(toolCallId);
  // An earlier call may have had the same id.
  const isOpen = call?.status === 'pending' || call?.status === 'running';
  if (!isOpen || diffs || Object.keys(args).length > 0) return request;
  return {
    ...request,
    name: name === 'other' ? (call.ownName ?? call.name) : name,
    args: call.args,
    diffs: Object.keys(call.args).length > 0 ? undefined : call.diffs,
  };
}

export const askApproval = (session: SessionViewState, request: ApprovalRequest): SessionViewState =>
  withPrompts(session, {
    pendingApprovals: withRequest(session.pendingApprovals, described(request, session), approvalKey),
  });

export const askElicitation = (session: SessionViewState, request: ElicitationRequest): SessionViewState =>
  withPrompts(session, { pendingElicitations: withRequest(session.pendingElicitations, request, ({ id }) => id) });

export function withoutApprovals(
  session: SessionViewState,
  isOver: (request: ApprovalRequest) => boolean,
): SessionViewState {
  const left = session.pendingApprovals.filter((request) => !isOver(request));
  return left.length === session.pendingApprovals.length ? session : withPrompts(session, { pendingApprovals: left });
}

export function withoutElicitations(
  session: SessionViewState,
  isOver: (request: ElicitationRequest) => boolean,
): SessionViewState {
  const left = session.pendingElicitations.filter((request) => !isOver(request));
  return left.length === session.pendingElicitations.length
    ? session
    : withPrompts(session, { pendingElicitations: left });
}

export const withoutPrompts = (session: SessionViewState): SessionViewState =>
  withPrompts(session, { pendingApprovals: [], pendingElicitations: [] });
