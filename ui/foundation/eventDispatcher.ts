// The only path from pushed events to the page's stores. Streamed text and subagent notifications wait for the next
// frame, so that a store changes at most once per frame for each message or parent session, however fast the agents
// write. All other events are delivered immediately, after everything that arrived before them. Components that need an
// event themselves subscribe with `useMainEvents`.
import type { MainEvent, MainEventOf, MainEventType } from '@/bridge/events';
import type { SubagentNotification } from '@/shared/acp/subagents';
import type { SessionScope } from '@/shared/types/session';
import { loggableError } from './errorMessage';
import { ipc } from './ipc';
import { announce } from './kit/StatusRegion';
import { applyCopyToChat } from './panel/copyToChat';
import { getEventSessionId, type SessionEvent } from './session/applyEvent';
import { type ModeSessionStore, useChatStore } from './session/sessionStore';
import { announceTurnEnd } from './session/turnEndAnnouncement';
import { openCommittedSession, streamStoreForScope, streamStoreOwningSessionId } from './session/sessionStores';
import { useAuthStore } from './stores/authStore';
import { useConnectorStore } from './stores/connectorStore';
import { useCodeTerminalStore } from './stores/codeTerminalStore';
import { useDesignArtifactStore } from './stores/designArtifactStore';
import { useHarnessMcpStore } from './stores/harnessMcpStore';
import { useLightboxStore } from './stores/lightboxStore';
import { useMissedRunsStore } from './stores/missedRunsStore';
import { useProjectStore } from './stores/projectStore';
import { useScheduledTasksStore } from './stores/scheduledTasksStore';
import { type SessionConfigEvent, useSessionConfigStore } from './stores/sessionConfigStore';
import { findSessionByAnyId, useSessionDataStore } from './stores/sessionDataStore';
import { useSkillsStore } from './stores/skillsStore';
import { useSubagentStore } from './stores/subagentStore';
import { useUiStore } from './stores/uiStore';
import { showToast } from './toast';
import { refreshConfig } from './useConfig';

type TokenEvent = MainEventOf<'streamToken' | 'thinkToken'>;
type Unsubscribe = () => void;

/**
 * Flush at this many characters without waiting for a frame: a hidden window draws no frames, so text would pile up.
 */
const BUFFER_FLUSH_CHARS = 1024 * 1024;
/** Flush early at this many notifications from the subagents of one session, too. Each may repeat a long output. */
const MAX_WAITING_NOTIFICATIONS = 1000;

/** Keyed by session, message and event type, in the order of each key's first token. */
const tokenBuffer = new Map<string, TokenEvent>();
let bufferedLength = 0;
/** Subagent notifications, keyed by parent session. */
const notificationBuffer = new Map<string, SubagentNotification[]>();
let cancelFrame: (() => void) | undefined;
let stopDispatcher: Unsubscribe | undefined;

const isToken = (event: MainEvent): event is TokenEvent => event.type === 'streamToken' || event.type === 'thinkToken';

function requestFrame(callback: () => void): () => void {
  if (typeof requestAnimationFrame === 'function') {
    const frame = requestAnimationFrame(callback);
    return () => cancelAnimationFrame(frame);
  }
  const timer = setTimeout(callback, 0);
  return () => clearTimeout(timer);
}

function drain(): void {
  drainNotifications();
  if (tokenBuffer.size === 0) return;
  const events = [...tokenBuffer.values()];
  tokenBuffer.clear();
  bufferedLength = 0;
  events.forEach(deliver);
}

function drainNotifications(): void {
  const waiting = [...notificationBuffer];
  notificationBuffer.clear();
  for (const [parentId, notifications] of waiting) {
    guard('subagentNotification', () => useSubagentStore.getState().applyNotifications(parentId, notifications));
  }
}

function flush(): void {
  cancelFrame?.();
  cancelFrame = undefined;
  drain();
}

/** Joins two tokens with the same key. If both say which model wrote them, the later one counts. */
function merge(pending: TokenEvent, event: TokenEvent): TokenEvent {
  const token = pending.token + event.token;
  return pending.type === 'streamToken' && event.type === 'streamToken' && event.attribution
    ? { ...pending, token, attribution: event.attribution }
    : { ...pending, token };
}

/** If a store throws, the other stores must still receive later events. */
function guard(type: MainEventType, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`[eventDispatcher] ${type} failed:`, loggableError(error));
  }
}

const deliver = (event: RoutedEvent): void => guard(event.type, () => route(event));

export function dispatch(event: MainEvent): void {
  let isFull = false;
  if (isToken(event)) {
    const key = `${event.sessionId}:${event.messageId}:${event.type}`;
    const pending = tokenBuffer.get(key);
    tokenBuffer.set(key, pending ? merge(pending, event) : event);
    bufferedLength += event.token.length;
    isFull = bufferedLength >= BUFFER_FLUSH_CHARS;
  } else if (event.type === 'subagentNotification') {
    const waiting = notificationBuffer.get(event.sessionId) ?? [];
    notificationBuffer.set(event.sessionId, waiting);
    isFull = waiting.push(event.notification) >= MAX_WAITING_NOTIFICATIONS;
  } else {
    flush();
    deliver(event);
    return;
  }
  if (isFull) {
    flush();
    return;
  }
  cancelFrame ??= requestFrame(() => {
    cancelFrame = undefined;
    drain();
  });
}

/** There is never more than one subscription: a second call returns the first call's stop function. */
export function startEventDispatcher(
  subscribe: (listener: (event: MainEvent) => void) => Unsubscribe = (listener) => ipc.onMessage(listener),
): Unsubscribe {
  if (stopDispatcher) return stopDispatcher;
  const unsubscribe = subscribe(dispatch);
  refreshAgentCapabilities();
  stopDispatcher = () => {
    flush();
    unsubscribe();
    stopDispatcher = undefined;
  };
  return stopDispatcher;
}

let capabilitiesRead = 0;

/** Only the latest read counts, because the agent may have been restarted since an earlier one. */
export function refreshAgentCapabilities(): void {
  const read = ++capabilitiesRead;
  const { applyAgentCapabilities } = useSessionConfigStore.getState();
  ipc.getAgentCapabilities().then(
    (capabilities) => {
      if (read === capabilitiesRead) applyAgentCapabilities(capabilities);
    },
    (error: unknown) => {
      if (read !== capabilitiesRead) return;
      console.warn('[eventDispatcher] getAgentCapabilities failed:', loggableError(error));
      applyAgentCapabilities(null);
    },
  );
}

/** Subagent notifications are delivered by `drainNotifications`. */
type RoutedType = Exclude<MainEventType, 'subagentNotification'>;
export type RoutedEvent = MainEventOf<RoutedType>;

const subagents = () => useSubagentStore.getState();
const toSessionConfig = (event: SessionConfigEvent): void => useSessionConfigStore.getState().applyEvent(event);
const beginSubagentReplay = ({ sessionId }: { sessionId: string }): void => subagents().beginReplay(sessionId);
/** Events that only components use. They subscribe themselves. */
const toSubscribers = (): void => {};

/** The destination of each event. The compiler rejects an event without one. */
const DESTINATIONS: { [T in RoutedType]: (event: MainEventOf<T>) => void } = {
  // One session
  userMessageSent: routeSessionEvent,
  streamStart: routeSessionEvent,
  backgroundRunStarted: routeSessionEvent,
  streamToken: routeSessionEvent,
  streamEnd: routeSessionEvent,
  artifact: routeSessionEvent,
  thinkToken: routeSessionEvent,
  thinkDone: routeSessionEvent,
  toolCall: routeSessionEvent,
  toolCallUpdate: routeSessionEvent,
  toolCallResult: routeSessionEvent,
  error: routeSessionEvent,
  agentActivity: routeSessionEvent,
  routedModel: routeSessionEvent,
  authRequired(event) {
    useAuthStore.getState().noteAuthRequiredFailure();
    routeSessionEvent(event);
  },
  agentDone: routeSessionEvent,
  streamCancelling: routeSessionEvent,
  steerAcknowledged: routeSessionEvent,
  steerQueueDropped: routeSessionEvent,
  usageUpdate: routeSessionEvent,
  todosUpdate: routeSessionEvent,
  sessionStartupProgress: routeSessionEvent,
  agentStatus: routeSessionEvent,
  loadMessages: routeSessionEvent,
  showFirstPrompt: routeSessionEvent,
  cwd: routeCwd,

  // Requests from a session or from one of its subagents
  requestApproval: (event) => (event.subagentSessionId ? subagents().requestApproval(event) : routeSessionEvent(event)),
  elicitationRequest: (event) =>
    event.subagentSessionId ? subagents().requestElicitation(event) : routeSessionEvent(event),
  approvalCancelled: (event) =>
    event.subagentSessionId
      ? subagents().cancelApprovals(event.sessionId, event.toolCallIds, event.subagentSessionId)
      : routeSessionEvent(event),
  elicitationCancelled: (event) =>
    event.subagentSessionId
      ? subagents().cancelElicitations(event.sessionId, event.requestId, event.subagentSessionId)
      : routeSessionEvent(event),

  // Subagents
  subagentUpdate: ({ sessionId, update }) => subagents().applyUpdate(sessionId, update),
  subagentReplayStarted: beginSubagentReplay,
  subagentReplayRolledBack: beginSubagentReplay,
  subagentReplayCommitted: ({ sessionId, updates, notifications, directedMessages }) =>
    subagents().commitReplay(sessionId, updates, notifications, directedMessages),
  subagentDisconnected: ({ sessionId }) => subagents().applyDisconnected(sessionId),

  // Models, permission modes and commands, and the state of the agent's process
  globalCapabilities: toSessionConfig,
  sessionCapabilities: toSessionConfig,
  modelChanged: toSessionConfig,
  permissionModeChanged: toSessionConfig,
  sessionAvailableCommands: toSessionConfig,
  cwdAvailableCommands: toSessionConfig,
  availableCommandsInvalidated: toSessionConfig,
  configStatus: toSessionConfig,
  cliStatus: toSessionConfig,
  configChanged: () => void refreshConfig(),
  harnessMcpConfigChanged: ({ view }) => useHarnessMcpStore.getState().refreshConfigView(view),
  harnessRestartFailed: ({ error }) => useHarnessMcpStore.getState().markRestartFailed(error),
  harnessRestartDeferred: ({ waitsFor }) => useHarnessMcpStore.setState({ restartWaitsFor: waitsFor }),
  harnessRestarted({ restartGeneration }) {
    useHarnessMcpStore.getState().markRestartComplete(restartGeneration);
    useConnectorStore.getState().noteRestart();
    // The reply comes as a `globalCapabilities` event. This request also starts the new agent process, which probes
    // wait for.
    ipc.getCapabilities().catch(() => {});
    refreshAgentCapabilities();
  },
  terminalOutput: (event) => useCodeTerminalStore.getState().applyEvent(event),
  terminalExit: (event) => useCodeTerminalStore.getState().applyEvent(event),

  // Lists and navigation
  tabState(event) {
    useSessionDataStore.getState().applyEvent(event);
    routeSessionEvent(event);
  },
  sessionsChanged: (event) => useSessionDataStore.getState().applyEvent(event),
  sessionMetasChanged(event) {
    // Must run first: it looks up the open chat in the list that the next line replaces.
    useChatStore.getState().applyEvent(event);
    useSessionDataStore.getState().applyEvent(event);
  },
  projectsChanged: (event) => useProjectStore.getState().applyEvent(event),
  scheduledTasksChanged: (event) => useScheduledTasksStore.getState().applyEvent(event),
  missedRunsChanged: (event) => useMissedRunsStore.getState().applyEvent(event),
  skillsChanged(event) {
    useSkillsStore.getState().syncFromWatcher(event.skills);
    toSessionConfig(event);
  },
  artifactChanged: (event) => useDesignArtifactStore.getState().applyEvent(event),
  connectorAuthStateChanged: (event) => useConnectorStore.getState().applyAuthState(event),
  connectorForgetStateChanged: (event) => useConnectorStore.getState().applyForgetState(event),
  navigateToSession: routeNavigateToSession,
  copyToChat: applyCopyToChat,
  notify: ({ level, message }) => showToast(level, message),

  acpReadiness: toSubscribers,
  workspaceChanged: toSubscribers,
  repoStateChanged: toSubscribers,
  filesChanged: toSubscribers,
  ptyData: toSubscribers,
  terminalData: toSubscribers,
  ptyExit: toSubscribers,
  browserLoading: toSubscribers,
  browserNavState: toSubscribers,
  authStatusChanged: toSubscribers,
  fullscreenChanged: toSubscribers,
  appearanceChanged: toSubscribers,
  updateStatus: toSubscribers,
};

export const route = <T extends RoutedType>(event: MainEventOf<T>): void => DESTINATIONS[event.type](event);

/** Uses the event's own scope if it has one, otherwise the scope in the list of sessions. */
export function resolveSessionScope(event: MainEvent): SessionScope | undefined {
  if ('scope' in event && event.scope) return event.scope;
  return findSessionByAnyId(getEventSessionId(event))?.scope;
}

export function streamStoreForEvent(event: MainEvent): ModeSessionStore | undefined {
  if ('scope' in event && event.scope) return streamStoreForScope(event.scope);
  const owner = streamStoreOwningSessionId(getEventSessionId(event));
  if (owner) return owner;
  const scope = resolveSessionScope(event);
  return scope && streamStoreForScope(scope);
}

/**
 * A page that has just loaded doesn't know any sessions yet, so the events that it drops aren't worth a warning. It
 * receives their content when the conversation is loaded.
 */
const hasSessionList = (): boolean => useSessionDataStore.getState().isListed;

export function routeSessionEvent(event: SessionEvent): void {
  const sessionId = getEventSessionId(event);
  const store = streamStoreForEvent(event);
  if (store) store.getState().applyEvent(event);
  else if (hasSessionList())
    console.warn('[eventDispatcher] dropping session event with unresolvable scope:', event.type, sessionId);

  const finished =
    event.type === 'agentStatus'
      ? event.status.type === 'agent_done' && event.status.stopReason !== 'aborted'
      : event.type === 'agentDone' && !event.aborted;
  if (finished && sessionId) sendSeenIfOnScreen(sessionId);
  if (!store || !sessionId) return;
  if (isSessionOnScreen(sessionId)) {
    if (event.type === 'agentDone') announceTurnEnd(store.getState().sessions[sessionId], event.aborted);
  } else if (event.type === 'requestApproval' || event.type === 'elicitationRequest') {
    // If the session is on screen, the card with the request is announced. Otherwise, the only sign is a mark in the
    // session list.
    announce(`Needs you: ${findSessionByAnyId(sessionId)?.title || 'New chat'}`);
  }
}

export function routeNavigateToSession(event: MainEventOf<'navigateToSession'>): void {
  const scope = resolveSessionScope(event);
  if (!scope) {
    console.warn('[eventDispatcher] dropping navigateToSession with unresolvable scope:', event.sessionId);
    return;
  }
  useLightboxStore.getState().close();
  useUiStore.getState().setActiveAppMode(scope);
  // Uses the mode that is actually shown, because not every build offers all of them.
  const { activeAppMode } = useUiStore.getState();
  void openCommittedSession(activeAppMode, event.sessionId, () => ipc.openSession(event.sessionId));
}

export function routeCwd(event: MainEventOf<'cwd'>): void {
  const store = streamStoreForEvent(event);
  if (store) store.getState().applyEvent(event);
  else if (hasSessionList())
    console.warn('[eventDispatcher] dropping cwd event with unresolvable scope:', event.sessionId);
}

/** Expects the session's own id, not the agent's. */
export const isSessionOnScreen = (sessionId: string): boolean =>
  streamStoreForScope(useUiStore.getState().activeAppMode).getState().activeSessionId === sessionId;

/** The user sees how the session has ended, so it no longer needs an attention mark. */
export function sendSeenIfOnScreen(id: string): void {
  // Agents in a terminal report their session under the agent's id.
  const sessionId = findSessionByAnyId(id)?.id ?? id;
  if (isSessionOnScreen(sessionId)) ipc.markSessionSeen(sessionId).catch(() => {});
}
