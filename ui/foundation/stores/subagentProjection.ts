// What is known about the children (subagents) of each session. Every function takes the map of parents and returns a
// new one, or the same map if nothing changed.
import { SESSION_UPDATE } from '@/shared/acp/protocol';
import {
  readSubagentDirectedMessage,
  stripCurrentSubagentSnapshot,
  type SubagentAssociation,
  type SubagentDirectedMessage,
  subagentDirectedMessageKey,
  type SubagentNotification,
} from '@/shared/acp/subagents';
import type { SessionUsage } from '@/shared/types/session';
import { SubagentConversation } from '../session/subagentTimeline';
import type { SessionViewState } from '../session/types';
import { withoutKeys } from './storeUpdates';

export interface SubagentChild {
  association: SubagentAssociation;
  connectionStatus: 'connected' | 'disconnected';
  /** Changed in place by each update, and therefore shared by all versions of this record. */
  conversation: SubagentConversation;
  /** As last reported live. A replay doesn't contain the current options. */
  configOptions?: readonly unknown[];
  /** How much of its context window the child uses. */
  usage?: SessionUsage;
  /** When the page learned that the child is working (epoch milliseconds). The agent doesn't report a time. */
  workingSince?: number;
}

export interface SubagentParent {
  /** Keyed by the agent's id of the child session. */
  children: Readonly<Record<string, SubagentChild>>;
  /** The messages that the parent sent to its children, in order. */
  directedMessages?: readonly SubagentDirectedMessage[];
}

/** Keyed by the session id of the parent. */
export type SubagentParents = Readonly<Record<string, SubagentParent>>;

/** A later message to a child that was already started. The timeline shows it as a separate row. */
export interface SubagentResumeInvocation {
  toolCallId: string;
  subagentSessionId: string;
}

const initialChild = (sessionId: string): SubagentChild => ({
  association: { sessionId },
  connectionStatus: 'connected',
  conversation: new SubagentConversation(sessionId),
});

function withoutCurrentSnapshot(child: SubagentChild): SubagentChild {
  const { association, configOptions } = child;
  if (!('state' in association) && !('capabilities' in association) && configOptions === undefined) return child;
  const { configOptions: _past, ...rest } = child;
  return { ...rest, association: stripCurrentSubagentSnapshot(association) };
}

const withParent = (parents: SubagentParents, parentId: string, change: Partial<SubagentParent>): SubagentParents => ({
  ...parents,
  [parentId]: { children: {}, ...parents[parentId], ...change },
});

function changeChild(
  parents: SubagentParents,
  parentId: string,
  childId: string,
  change: (child: SubagentChild | undefined) => SubagentChild | undefined,
): SubagentParents {
  const children = parents[parentId]?.children;
  const child = children?.[childId];
  const next = change(child);
  return !next || next === child
    ? parents
    : withParent(parents, parentId, { children: { ...children, [childId]: next } });
}

function changeChildren(
  parents: SubagentParents,
  parentId: string,
  change: (child: SubagentChild) => SubagentChild,
): SubagentParents {
  const ids = Object.keys(parents[parentId]?.children ?? {});
  return ids.reduce((changed, id) => changeChild(changed, parentId, id, (child) => child && change(child)), parents);
}

export const applySubagentUpdate = (
  parents: SubagentParents,
  parentId: string,
  announced: SubagentAssociation,
): SubagentParents =>
  changeChild(parents, parentId, announced.sessionId, (child) => {
    if (child?.connectionStatus === 'connected' && containsAll(child.association, announced)) return child;
    const before = child ?? initialChild(announced.sessionId);
    const after: SubagentChild = {
      ...before,
      association: { ...before.association, ...announced },
      connectionStatus: 'connected',
    };
    return isSubagentWorking(after) && !isSubagentWorking(child) ? { ...after, workingSince: Date.now() } : after;
  });

const containsAll = (association: SubagentAssociation, announced: SubagentAssociation): boolean =>
  Object.entries(announced).every(([field, value]) => field in association && Object.is(association[field], value));

/** Only announcements create children. Notifications from any other session are ignored. */
export function applySubagentNotifications(
  parents: SubagentParents,
  parentId: string,
  notifications: readonly SubagentNotification[],
  { live }: { live: boolean },
): SubagentParents {
  const byChild = new Map<string, SubagentNotification[]>();
  for (const notification of notifications) {
    const received = byChild.get(notification.sessionId);
    if (received) received.push(notification);
    else byChild.set(notification.sessionId, [notification]);
  }
  let next = parents;
  for (const [childId, received] of byChild) {
    const configOptions = live ? readConfigOptions(received) : undefined;
    const usage = readUsage(received);
    next = changeChild(next, parentId, childId, (child) => {
      if (!child) return undefined;
      for (const { update } of received) child.conversation.apply(update);
      return {
        ...child,
        connectionStatus: 'connected',
        ...(configOptions && { configOptions }),
        ...(usage && { usage }),
      };
    });
  }
  return notifications.reduce((changed, notification) => addDirectedMessage(changed, parentId, notification), next);
}

const lastUpdate = (notifications: readonly SubagentNotification[], kind: string) =>
  notifications.findLast(({ update }) => update.sessionUpdate === kind)?.update;

function readConfigOptions(notifications: SubagentNotification[]): unknown[] | undefined {
  const update = lastUpdate(notifications, SESSION_UPDATE.configOption);
  return Array.isArray(update?.configOptions) ? update.configOptions : undefined;
}

function readUsage(notifications: SubagentNotification[]): SessionUsage | undefined {
  const update = lastUpdate(notifications, SESSION_UPDATE.usage);
  return update && { used: update.used as number, size: update.size as number };
}

function addDirectedMessage(
  parents: SubagentParents,
  parentId: string,
  notification: SubagentNotification,
): SubagentParents {
  const message = readSubagentDirectedMessage(notification);
  const parent = parents[parentId];
  if (!message || !parent?.children[message.childSessionId]) return parents;
  // A child gave work to its own child. That belongs to the child's conversation, not to the parent's.
  if (parent.children[notification.sessionId]) return parents;
  const { directedMessages = [] } = parent;
  const key = subagentDirectedMessageKey(message);
  if (directedMessages.some((known) => subagentDirectedMessageKey(known) === key)) return parents;
  return withParent(parents, parentId, { directedMessages: [...directedMessages, message] });
}

/**
 * Clears the current state of the children before their history is replayed. The history doesn't contain that state, so
 * an outdated one would remain.
 */
export const beginSubagentReplay = (parents: SubagentParents, parentId: string): SubagentParents =>
  changeChildren(parents, parentId, withoutCurrentSnapshot);

export function commitSubagentReplay(
  parents: SubagentParents,
  parentId: string,
  updates: readonly SubagentAssociation[],
  notifications: readonly SubagentNotification[],
  replayedMessages: readonly SubagentDirectedMessage[] = [],
): SubagentParents {
  let next = parents;
  const directedMessages = mergeSubagentReplayDirectedMessages(
    parents[parentId]?.directedMessages ?? [],
    replayedMessages,
  );
  if (parents[parentId] && directedMessages.length > 0) next = withParent(next, parentId, { directedMessages });

  const replayed = new Set([...updates, ...notifications].map(({ sessionId }) => sessionId));
  for (const childId of replayed) {
    next = changeChild(
      next,
      parentId,
      childId,
      (child) => child && { ...child, conversation: new SubagentConversation(childId), usage: undefined },
    );
  }
  for (const update of updates) next = applySubagentUpdate(next, parentId, stripCurrentSubagentSnapshot(update));
  return applySubagentNotifications(next, parentId, notifications, { live: false });
}

/**
 * Returns the replayed messages, followed by the known ones that the replay doesn't contain. The message that started a
 * child may be replayed under another id, so the first known message of each replayed child is left out.
 */
export function mergeSubagentReplayDirectedMessages(
  current: readonly SubagentDirectedMessage[],
  replayed: readonly SubagentDirectedMessage[],
): SubagentDirectedMessage[] {
  const merged = new Map<string, SubagentDirectedMessage>();
  for (const message of replayed) merged.set(subagentDirectedMessageKey(message), message);
  const replayedChildren = new Set(replayed.map(({ childSessionId }) => childSessionId));
  const started = new Set<string>();
  for (const message of current) {
    const isStart = !started.has(message.childSessionId);
    started.add(message.childSessionId);
    if (isStart && replayedChildren.has(message.childSessionId)) continue;
    const key = subagentDirectedMessageKey(message);
    if (!merged.has(key)) merged.set(key, message);
  }
  return [...merged.values()];
}

export const applySubagentDisconnected = (parents: SubagentParents, parentId: string): SubagentParents =>
  changeChildren(parents, parentId, (child) =>
    child.connectionStatus === 'disconnected' ? child : { ...child, connectionStatus: 'disconnected' },
  );

export const clearSubagentParent = (parents: SubagentParents, parentId: string): SubagentParents =>
  withoutKeys(parents, [parentId]);

export const isActiveSubagentState = (state: string | undefined): boolean =>
  state === 'running' || state === 'requires_action';

export const isSubagentWorking = (child: SubagentChild | undefined): boolean =>
  child?.connectionStatus === 'connected' && isActiveSubagentState(child.association.state?.state);

/**
 * Whether the page has received the child's conversation from its beginning, which is always a prompt. If the page was
 * loaded, or first heard of the child, while the child was already working, only the child's log contains everything.
 */
export const hasWholeConversation = (child: SubagentChild | undefined): boolean => {
  const kind = child?.conversation.beginsWith;
  return kind === SESSION_UPDATE.sessionMessage || kind === SESSION_UPDATE.userMessageChunk;
};

export function projectSubagentTimeline(child: SubagentChild | undefined): SessionViewState | undefined {
  if (!child) return undefined;
  const isWorking = isSubagentWorking(child);
  return {
    ...child.conversation.show(),
    cwd: child.association.cwd,
    usage: child.usage,
    streamPhase: isWorking ? 'streaming' : 'idle',
    ...(isWorking && { streamStartedAt: child.workingSince }),
  };
}

export function readSubagentResumeInvocations(
  messages: readonly SubagentDirectedMessage[] | undefined,
): SubagentResumeInvocation[] {
  const seen = new Set<string>();
  const started = new Set<string>();
  const resumes: SubagentResumeInvocation[] = [];
  for (const message of messages ?? []) {
    const key = subagentDirectedMessageKey(message);
    if (seen.has(key)) continue;
    seen.add(key);
    if (started.has(message.childSessionId)) {
      resumes.push({ toolCallId: `subagent-resume:${key}`, subagentSessionId: message.childSessionId });
    }
    started.add(message.childSessionId);
  }
  return resumes;
}
