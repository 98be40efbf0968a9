// The one road of pushed events into the page's stores. Streamed text and what subagents do wait for the next frame, so
// that a store changes at most once a frame for each message or parent however fast the agents write; everything else goes
// on at once, after what came before it. Components that need an event themselves subscribe with `useMainEvents`.
import type { MainEvent, MainEventOf, MainEventType } from '@/bridge/events';
import type { SubagentNotification } from '@/shared/acp/subagents';
import type { SessionScope } from '@/shared/types/session';
import { withoutWords } from './errorMessage';
import { ipc } from './ipc';
import { applyCopyToChat } from './panel/copyToChat';
import { getEventSessionId } from './session/applyEvent';
import { type SessionStore, useChatStore } from './session/sessionStore';
import { commitActiveSession, streamStoreForScope, streamStoreOwningSessionId } from './session/sessionStores';
import { useAuthStore } from './stores/authStore';
import { useConnectorStore } from './stores/connectorStore';
import { useCodeTerminalStore } from './stores/codeTerminalStore';
import { useDesignArtifactStore } from './stores/designArtifactStore';
import { useHarnessMcpStore } from './stores/harnessMcpStore';
import { useLightboxStore } from './stores/lightboxStore';
import { useMissedRunsStore } from './stores/missedRunsStore';
import { useProjectStore } from './stores/projectStore';
import { useScheduledTasksStore } from './stores/scheduledTasksStore';
import { useSessionConfigStore } from './stores/sessionConfigStore';
import { findSessionByAnyId, useSessionDataStore } from './stores/sessionDataStore';
import { useSkillsStore } from './stores/skillsStore';
import { useSubagentStore } from './stores/subagentStore';
import { useUiStore } from './stores/uiStore';
import { showToast } from './toast';

type TokenEvent = MainEventOf<'streamToken'> | MainEventOf<'thinkToken'>;
type Unsubscribe = () => void;

/** Characters that may wait for a frame; a window that draws none must not hoard text. */
const BUFFER_FLUSH_BYTES = 1024 * 1024;
/** So many things told by the subagents of one session may wait too. */
const MAX_WAITING_NOTIFICATIONS = 10_000;

/** By session, message and kind, in the order of each one's first token. */
const tokenBuffer = new Map<string, TokenEvent>();
let bufferedLength = 0;
/** What the subagents of each session told. */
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

/** Two tokens of one key as one; the answering model is the one told last. */
function merge(pending: TokenEvent, event: TokenEvent): TokenEvent {
  const token = pending.token + event.token;
  return pending.type === 'streamToken' && event.type === 'streamToken' && event.attribution
    ? { ...pending, token, attribution: event.attribution }
    : { ...pending, token };
}

/** What fails in one store must not keep later events from the others. */
function guard(type: MainEventType, work: () => void): void {
  try {
    work();
  } catch (error) {
    console.error(`[eventDispatcher] ${type} failed:`, withoutWords(error));
  }
}

const deliver = (event: MainEvent): void => guard(event.type, () => route(event));

export function dispatch(event: MainEvent): void {
  let isFull = false;
  if (isToken(event)) {
    const key = `${event.sessionId}:${event.messageId}:${event.type}`;
    const pending = tokenBuffer.get(key);
    tokenBuffer.set(key, pending ? merge(pending, event) : event);
    bufferedLength += event.token.length;
    isFull = bufferedLength >= BUFFER_FLUSH_BYTES;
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

/** There is never more than one subscription: a second start gives the first one's stop function. */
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

/** Only the latest read counts: the harness may have been restarted since an older one. */
export function refreshAgentCapabilities(): void {
  const read = ++capabilitiesRead;
  const { applyAgentCapabilities } = useSessionConfigStore.getState();
  ipc.getAgentCapabilities().then(
    (capabilities) => {
      if (read === capabilitiesRead) applyAgentCapabilities(capabilities);
    },
    (error: unknown) => {
      if (read !== capabilitiesRead) return;
      console.warn('[eventDispatcher] getAgentCapabilities failed:', withoutWords(error));
      applyAgentCapabilities(null);
    },
  );
}

/** Their only readers subscribe themselves. */
const FEATURE_EVENTS: ReadonlySet<MainEventType> = new Set([
  'workspaceChanged',
  'repoStateChanged',
  'filesChanged',
  'authStatusChanged',
  'configChanged',
  'fullscreenChanged',
  'appearanceChanged',
  'acpReadiness',
  'ptyData',
  'terminalData',
  'ptyExit',
  'browserLoading',
  'browserNavState',
  'updateStatus',
]);

export function route(event: MainEvent): void {
  if (FEATURE_EVENTS.has(event.type) || routeSubagentEvent(event)) return;
  switch (event.type) {
    case 'notify':
      return showToast(event.level, event.message);
    case 'authRequired':
      useAuthStore.getState().noteAuthRequiredFailure();
      return routeSessionEvent(event);
    case 'navigateToSession':
      return routeNavigateToSession(event);
    case 'copyToChat':
      return applyCopyToChat(event);
    case 'cwd':
      return routeCwd(event);
    case 'harnessMcpConfigChanged':
      return useHarnessMcpStore.getState().refreshConfigView(event.view);
    case 'connectorAuthStateChanged':
      return useConnectorStore.getState().applyAuthState(event);
    case 'connectorForgetStateChanged':
      return useConnectorStore.getState().applyForgetState(event);
    case 'harnessRestartFailed':
      return useHarnessMcpStore.getState().markRestartFailed(event.error);
    case 'harnessRestartDeferred':
      return useHarnessMcpStore.setState({ restartWaitsFor: event.waitsFor });
    case 'harnessRestarted':
      useHarnessMcpStore.getState().markRestartComplete(event.restartGeneration);
      useConnectorStore.getState().noteRestart();
      useSubagentStore.getState().clearRequests();
      // Answered by `globalCapabilities`. It is also what starts the next harness, for which probes wait.
      ipc.getCapabilities().catch(() => {});
      return refreshAgentCapabilities();
    default:
      if (!routeGlobalEvent(event)) routeSessionEvent(event);
  }
}

/** What a subagent does, and the requests that it makes; those of the session itself are its store's. */
function routeSubagentEvent(event: MainEvent): boolean {
  const subagents = useSubagentStore.getState();
  switch (event.type) {
    case 'requestApproval':
      if (!event.subagentSessionId) return false;
      subagents.requestApproval(event);
      return true;
    case 'elicitationRequest':
      if (!event.subagentSessionId) return false;
      subagents.requestElicitation(event);
      return true;
    case 'approvalCancelled':
      if (!event.subagentSessionId) return false;
      subagents.cancelApprovals(event.sessionId, event.toolCallIds, event.subagentSessionId);
      return true;
    case 'elicitationCancelled':
      if (!event.subagentSessionId) return false;
      subagents.cancelElicitations(event.sessionId, event.requestId, event.subagentSessionId);
      return true;
    case 'subagentUpdate':
      subagents.applyUpdate(event.sessionId, event.update);
      return true;
    case 'subagentReplayStarted':
    case 'subagentReplayRolledBack':
      subagents.beginReplay(event.sessionId);
      return true;
    case 'subagentReplayCommitted':
      subagents.commitReplay(event.sessionId, event.updates, event.notifications, event.directedMessages);
      return true;
    case 'subagentDisconnected':
      subagents.applyDisconnected(event.sessionId);
      return true;
    default:
      return false;
  }
}

/** True when the event concerned the whole application and was delivered. */
export function routeGlobalEvent(event: MainEvent): boolean {
  switch (event.type) {
    case 'globalCapabilities':
    case 'sessionCapabilities':
    case 'modelChanged':
    case 'permissionModeChanged':
    case 'sessionAvailableCommands':
    case 'cwdAvailableCommands':
    case 'availableCommandsInvalidated':
    case 'configStatus':
    case 'cliStatus':
      useSessionConfigStore.getState().applyEvent(event);
      return true;
    case 'sessionsChanged':
      useSessionDataStore.getState().applyEvent(event);
      return true;
    case 'sessionMetasChanged':
      useSessionDataStore.getState().applyEvent(event);
      useChatStore.getState().applyEvent(event);
      return true;
    case 'projectsChanged':
      useProjectStore.getState().applyEvent(event);
      return true;
    case 'skillsChanged':
      useSkillsStore.getState().syncFromWatcher(event.skills);
      useSessionConfigStore.getState().applyEvent(event);
      return true;
    case 'scheduledTasksChanged':
      useScheduledTasksStore.getState().applyEvent(event);
      return true;
    case 'missedRunsChanged':
      useMissedRunsStore.getState().applyEvent(event);
      return true;
    case 'artifactChanged':
      useDesignArtifactStore.getState().applyEvent(event);
      return true;
    case 'terminalOutput':
    case 'terminalExit':
      useCodeTerminalStore.getState().applyEvent(event);
      return true;
    default:
      return false;
  }
}

/** From the event itself, else from what lists and tabs said about its session. */
export function resolveSessionScope(event: MainEvent): SessionScope | undefined {
  if ('scope' in event && event.scope) return event.scope;
  return useSessionDataStore.getState().sessionScopeById[getEventSessionId(event) ?? ''];
}

export function streamStoreForEvent(event: MainEvent): SessionStore | undefined {
  if ('scope' in event && event.scope) return streamStoreForScope(event.scope);
  const owner = streamStoreOwningSessionId(getEventSessionId(event));
  if (owner) return owner;
  const scope = resolveSessionScope(event);
  return scope && streamStoreForScope(scope);
}

/** A page that has just loaded has heard of no session. What it misses of one comes with the conversation. */
const hasHeardOfSessions = (): boolean => useChatStore.getState().savedSessions.length > 0;

export function routeSessionEvent(event: MainEvent): void {
  if (event.type === 'tabState') useSessionDataStore.getState().tagScopes(event.tabs);
  const sessionId = getEventSessionId(event);
  const store = streamStoreForEvent(event);
  if (store) store.getState().applyEvent(event);
  else if (hasHeardOfSessions())
    console.warn('[eventDispatcher] dropping session event with unresolvable scope:', event.type, sessionId);

  const finished =
    event.type === 'agentStatus'
      ? event.status.type === 'agent_done' && event.status.stopReason !== 'aborted'
      : event.type === 'agentDone' && !event.aborted;
  if (finished && sessionId) sendSeenIfOnScreen(sessionId);
}

export function routeNavigateToSession(event: MainEventOf<'navigateToSession'>): void {
  const scope = resolveSessionScope(event);
  if (!scope) {
    console.warn('[eventDispatcher] dropping navigateToSession with unresolvable scope:', event.sessionId);
    return;
  }
  useLightboxStore.getState().close();
  useUiStore.getState().setActiveAppMode(scope);
  // The mode that is really on screen now: not every build offers all of them.
  commitActiveSession(useUiStore.getState().activeAppMode, event.sessionId);
}

export function routeCwd(event: MainEventOf<'cwd'>): void {
  const store = streamStoreForEvent(event);
  if (store) store.getState().applyEvent(event);
  else if (hasHeardOfSessions())
    console.warn('[eventDispatcher] dropping cwd event with unresolvable scope:', event.sessionId);
}

/** Takes a session by its own id. */
export const isSessionOnScreen = (sessionId: string): boolean =>
  streamStoreForScope(useUiStore.getState().activeAppMode).getState().activeSessionId === sessionId;

/** The user sees how the session has ended, so it no longer needs to call for attention. */
export function sendSeenIfOnScreen(id: string): void {
  // A command-line agent names its session by the harness's id.
  const sessionId = findSessionByAnyId(id)?.id ?? id;
  if (isSessionOnScreen(sessionId)) ipc.markSessionSeen(sessionId).catch(() => {});
}
