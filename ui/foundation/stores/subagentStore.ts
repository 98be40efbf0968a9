// The children (subagents) of every session, and their requests that wait for the user. The store is filled by events
// and by the replay that comes with each loaded session.
import { create } from 'zustand';
import type { MainEventOf } from '@/bridge/events';
import type { SubagentAssociation, SubagentDirectedMessage, SubagentNotification } from '@/shared/acp/subagents';
import { changesOf } from './storeUpdates';
import { approvalKey } from '../session/prompts';
import {
  applySubagentDisconnected,
  applySubagentNotifications,
  applySubagentUpdate,
  beginSubagentReplay,
  clearSubagentParent,
  commitSubagentReplay,
  type SubagentParents,
} from './subagentProjection';

type ApprovalEvent = MainEventOf<'requestApproval'>;
type ElicitationEvent = MainEventOf<'elicitationRequest'>;

interface SubagentState {
  parents: SubagentParents;
  pendingApprovals: readonly ApprovalEvent[];
  pendingElicitations: readonly ElicitationEvent[];

  requestApproval(event: ApprovalEvent): void;
  requestElicitation(event: ElicitationEvent): void;
  clearApproval(parentId: string, childId: string, approvalKey: string): void;
  clearElicitation(parentId: string, childId: string, requestId: string): void;
  cancelApprovals(parentId: string, toolCallIds: readonly string[], childId: string): void;
  cancelElicitations(parentId: string, requestId: string | undefined, childId: string): void;
  applyUpdate(parentId: string, announced: SubagentAssociation): void;
  applyNotifications(parentId: string, notifications: readonly SubagentNotification[]): void;
  beginReplay(parentId: string): void;
  commitReplay(
    parentId: string,
    updates: readonly SubagentAssociation[],
    notifications: readonly SubagentNotification[],
    directedMessages?: readonly SubagentDirectedMessage[],
  ): void;
  applyDisconnected(parentId: string): void;
  /** Call this when the session is no longer listed. */
  clearParent(parentId: string): void;
}

interface Request {
  sessionId: string | null;
  subagentSessionId?: string;
}

const isFrom = (
  { sessionId, subagentSessionId }: Request,
  parentId: string | null,
  childId: string | undefined,
): boolean => sessionId === parentId && subagentSessionId === childId;

const matchesApproval = (event: ApprovalEvent, parentId: string, childId: string | undefined, key: string): boolean =>
  isFrom(event, parentId, childId) && approvalKey(event) === key;

const matchesElicitation = (
  event: ElicitationEvent,
  parentId: string | null,
  childId: string | undefined,
  requestId: string | undefined,
) => isFrom(event, parentId, childId) && event.id === requestId;

/** Returns the same list if nothing was removed. */
function without<T>(list: readonly T[], isRemoved: (item: T) => boolean): readonly T[] {
  const rest = list.filter((item) => !isRemoved(item));
  return rest.length === list.length ? list : rest;
}

const withoutRequestsOf = ({ pendingApprovals, pendingElicitations }: SubagentState, parentId: string) => ({
  pendingApprovals: without(pendingApprovals, ({ sessionId }) => sessionId === parentId),
  pendingElicitations: without(pendingElicitations, ({ sessionId }) => sessionId === parentId),
});

export const useSubagentStore = create<SubagentState>()((set) => {
  const change = (next: (state: SubagentState) => Partial<SubagentState>) =>
    set((state) => changesOf(state, next(state)));
  const dropApprovals = (isRemoved: (pending: ApprovalEvent) => boolean) =>
    change(({ pendingApprovals }) => ({ pendingApprovals: without(pendingApprovals, isRemoved) }));
  const dropElicitations = (isRemoved: (pending: ElicitationEvent) => boolean) =>
    change(({ pendingElicitations }) => ({ pendingElicitations: without(pendingElicitations, isRemoved) }));

  return {
    parents: {},
    pendingApprovals: [],
    pendingElicitations: [],

    requestApproval(event) {
      const { sessionId, subagentSessionId } = event;
      if (!sessionId || !subagentSessionId) return;
      change(({ pendingApprovals }) => ({
        pendingApprovals: [
          ...without(pendingApprovals, (pending) =>
            matchesApproval(pending, sessionId, subagentSessionId, approvalKey(event)),
          ),
          event,
        ],
      }));
    },
    requestElicitation(event) {
      const { sessionId, subagentSessionId, id } = event;
      if (!sessionId || !subagentSessionId) return;
      change(({ pendingElicitations }) => ({
        pendingElicitations: [
          ...without(pendingElicitations, (pending) => matchesElicitation(pending, sessionId, subagentSessionId, id)),
          event,
        ],
      }));
    },
    clearApproval: (parentId, childId, key) =>
      dropApprovals((pending) => matchesApproval(pending, parentId, childId, key)),
    clearElicitation: (parentId, childId, requestId) =>
      dropElicitations((pending) => matchesElicitation(pending, parentId, childId, requestId)),
    cancelApprovals: (parentId, toolCallIds, childId) =>
      dropApprovals((pending) => isFrom(pending, parentId, childId) && toolCallIds.includes(pending.toolCallId)),
    cancelElicitations: (parentId, requestId, childId) =>
      dropElicitations((pending) => matchesElicitation(pending, parentId, childId, requestId)),

    applyUpdate: (parentId, announced) =>
      change(({ parents }) => ({ parents: applySubagentUpdate(parents, parentId, announced) })),
    applyNotifications: (parentId, notifications) =>
      change(({ parents }) => ({
        parents: applySubagentNotifications(parents, parentId, notifications, { live: true }),
      })),
    beginReplay: (parentId) => change(({ parents }) => ({ parents: beginSubagentReplay(parents, parentId) })),
    commitReplay: (parentId, updates, notifications, directedMessages) =>
      change(({ parents }) => ({
        parents: commitSubagentReplay(parents, parentId, updates, notifications, directedMessages),
      })),
    applyDisconnected: (parentId) =>
      change((state) => ({
        parents: applySubagentDisconnected(state.parents, parentId),
        ...withoutRequestsOf(state, parentId),
      })),
    clearParent: (parentId) =>
      change((state) => ({
        parents: clearSubagentParent(state.parents, parentId),
        ...withoutRequestsOf(state, parentId),
      })),
  };
});
