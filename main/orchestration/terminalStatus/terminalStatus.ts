// Follows the agents that run in terminals through the status records that they print there: updates their sessions,
// shows their activity, and passes the rest of their output on to the page.
import type { Emit } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import { appendCliSessionInfo } from '@/main/sessions/harnessLog';
import { hasChosenTitle } from '@/main/sessions/sessionRecord';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { readCliSessionMessagesAsync } from '@/main/sessions/transcriptReaders';
import { getNativeNotifications, toNotifiableMessage } from '@/main/workspace/nativeNotifications';
import type { PtyManager } from '@/main/workspace/terminals/ptyManager';
import type { TerminalOutput } from '@/main/workspace/terminals/terminalOutput';
import type { TerminalSessionManager } from '@/main/workspace/terminals/terminalSessionManager';
import type { AgentStatus } from '@/shared/types/agentStatus';
import type { Session } from '@/shared/types/session';
import { cliPtyKey, cliPtyKeySession, isCliPtyKey } from '@/shared/utils/ptyKeys';
import type { SessionStatusPolicy } from '../sessionStatusPolicy';
import { extractOsc777Statuses } from './extractStatuses';

const log = createLogger('ptyStatusTracking');
const startLog = createLogger('cliSessionStart');

type SessionStart = Extract<AgentStatus, { type: 'session_start' }>;
type SessionTitle = Extract<AgentStatus, { type: 'session_title' }>;
/** The conversations that agents have begun in terminals and not named yet, by session. */
type UnnamedConversations = Map<string, SessionStart>;
/** The statuses that describe what the agent is doing; the others concern the session's record. */
type Activity = Exclude<AgentStatus, { type: 'session_start' | 'session_title' }>;

/**
 * The latest activity of each agent in a terminal, by session: running, or waiting for the user. Agents that are done
 * have no entry.
 */
export type TerminalAttention = Map<string, Activity>;

interface RecordDeps {
  sessionStore: Pick<SessionStore, 'adoptChoices' | 'findMetaSync' | 'get' | 'rename' | 'update'>;
}

interface ActivityDeps {
  emit: Emit;
  terminalAttention: TerminalAttention;
  sessionStatusPolicy: Pick<
    SessionStatusPolicy,
    'promptArrived' | 'sendAccepted' | 'turnAborted' | 'turnCompleted' | 'turnErrored'
  >;
}

export interface PtyStatusTrackingDeps extends RecordDeps, ActivityDeps {
  ptyManager: Pick<PtyManager, 'on'>;
  terminalOutput: Pick<TerminalOutput, 'send'>;
  terminalSessions: Pick<TerminalSessionManager, 'isCurrentAttempt' | 'onAttemptClosed'>;
}

export function wirePtyStatusTracking(deps: PtyStatusTrackingDeps): void {
  const { terminalAttention, ptyManager, terminalOutput, terminalSessions } = deps;
  /** The end of each terminal's output, if it may be the beginning of a status record. */
  const carries = new Map<string, string>();
  const unnamed: UnnamedConversations = new Map();

  ptyManager.on('output', ({ ptyKey, attemptId, data }) => {
    if (!isCliPtyKey(ptyKey) || !terminalSessions.isCurrentAttempt(ptyKey, attemptId)) return;
    const { statuses, remaining, stripped } = extractOsc777Statuses(data, carries.get(ptyKey) ?? '');
    if (remaining) carries.set(ptyKey, remaining);
    else carries.delete(ptyKey);
    for (const status of statuses) {
      // Ignore statuses that an agent reports for another session.
      if (ptyKey === cliPtyKey(status.sessionId)) routePtyAgentStatus(status, deps, unnamed);
    }
    terminalOutput.send({ type: 'ptyData', ptyKey, data: stripped });
  });

  terminalSessions.onAttemptClosed(({ ptyKey, attemptId }) => {
    if (!isCliPtyKey(ptyKey) || !terminalSessions.isCurrentAttempt(ptyKey, attemptId)) return;
    carries.delete(ptyKey);
    const sessionId = cliPtyKeySession(ptyKey);
    // The agent can no longer report its end, and would be shown as running forever. This shows no notification.
    if (terminalAttention.has(sessionId)) showActivity({ type: 'agent_done', sessionId, stopReason: 'aborted' }, deps);
  });
}

function routePtyAgentStatus(status: AgentStatus, deps: PtyStatusTrackingDeps, unnamed: UnnamedConversations): void {
  const { sessionId } = status;
  if (status.type === 'session_start') {
    if (deps.sessionStore.findMetaSync(sessionId)?.acpSessionId !== status.piSessionId) unnamed.set(sessionId, status);
    void persistCliSessionStart(deps, status);
  } else if (status.type === 'session_title') {
    void takeTitle(deps, status, unnamed.get(sessionId));
    unnamed.delete(sessionId);
  } else {
    showActivity(status, deps);
    const message = toNotifiableMessage(status);
    if (message) getNativeNotifications()?.onEvent(message);
  }
}

/**
 * Stores the agent's own session id and its folder, so that the conversation can be continued, in a terminal or in the
 * page.
 */
async function persistCliSessionStart(
  { sessionStore }: RecordDeps,
  { sessionId, piSessionId, cwd }: SessionStart,
): Promise<void> {
  try {
    const session = await sessionStore.get(sessionId);
    if (session?.acpSessionId === piSessionId && session.cwd === cwd) return;
    // A remote session keeps its folder and conversation in the workspace.
    if (session?.environment.kind === 'remote') return;
    if (session && session.acpSessionId !== piSessionId) await leaveConversation(sessionStore, session);
    await sessionStore.update(sessionId, { acpSessionId: piSessionId, cwd });
  } catch (error) {
    startLog.warn({ sessionId }, 'persistCliSessionStart failed', error);
  }
}

/**
 * Call this before the session gets another conversation, as after `/clear`. The log of the previous one is the only place
 * that says which model and mode the user has chosen there, and that the agent has received the first prompt.
 */
async function leaveConversation(
  sessionStore: RecordDeps['sessionStore'],
  { id, acpSessionId, cwd = '', lastUserPromptAt = new Date().toISOString() }: Session,
): Promise<void> {
  const log = acpSessionId && (await readCliSessionMessagesAsync(cwd, acpSessionId));
  if (!log || log.messages.length === 0) return;
  await sessionStore.adoptChoices(id, log);
  // This marks the first prompt as sent. Otherwise, the next agent would receive it again.
  await sessionStore.update(id, { lastUserPromptAt });
}

/** The agent names a new conversation after its first prompt. If the session already had a chosen title, keeps that. */
async function takeTitle(
  { sessionStore }: RecordDeps,
  { sessionId, title }: SessionTitle,
  begun: SessionStart | undefined,
): Promise<void> {
  try {
    const session = begun && (await sessionStore.get(sessionId));
    if (session && hasChosenTitle(session)) await appendCliSessionInfo(begun.cwd, begun.piSessionId, session.title);
    else await sessionStore.rename(sessionId, title);
  } catch (error) {
    log.warn({ sessionId }, 'session_title update failed', error);
  }
}

function showActivity(status: Activity, { emit, terminalAttention, sessionStatusPolicy }: ActivityDeps): void {
  const { sessionId } = status;
  emit({ type: 'agentStatus', sessionId, status });
  switch (status.type) {
    case 'agent_running':
      terminalAttention.set(sessionId, status);
      void sessionStatusPolicy.sendAccepted(sessionId);
      break;
    case 'agent_needs_input':
      terminalAttention.set(sessionId, status);
      void sessionStatusPolicy.promptArrived(sessionId);
      break;
    case 'agent_done':
      terminalAttention.delete(sessionId);
      if (status.stopReason === 'aborted') void sessionStatusPolicy.turnAborted(sessionId);
      else if (status.stopReason === 'error') void sessionStatusPolicy.turnErrored(sessionId);
      else void sessionStatusPolicy.turnCompleted(sessionId);
  }
}
