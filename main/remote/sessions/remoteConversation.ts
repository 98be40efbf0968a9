// Opens the conversation of a remote session over a new connection: the one in its record, or a new one.
import { type LoadSessionRequest, RequestError, type SetSessionConfigOptionResponse } from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import { RemoteSessionError, RemoteSessionLostError, retryCopy } from '@/main/core/remoteSessionErrors';
import type { RemoteAcpProvider } from '@/main/sessionProvider/client/remoteAcpProvider';
import { applyConfigOptionResponse, buildSessionState } from '@/main/sessionProvider/handler/sessionState';
import type { AcpConnection, SessionState } from '@/main/sessionProvider/types';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { PERMISSION_MODE_OPTION_ID, readCurrentValue } from '@/shared/acp/configOptions';
import { REATTACH_MID_TURN_META_KEY } from '@/shared/acp/vendor';
import type { PermissionMode, Session } from '@/shared/types/session';
import { logLifecycle, type RemoteCorrelation } from '../correlation';

const log = createLogger('remoteWorkspaces.attach');

export type ConversationStore = Pick<SessionStore, 'get' | 'permissionModeOf' | 'updateSession'>;

/** How often the running turn is updated with what the user does while its history is loading. */
const LOADING_CHECK_MS = 500;

export interface ConversationDeps {
  session: Session;
  correlation: RemoteCorrelation;
  provider: Pick<RemoteAcpProvider, 'nextSubagentReplayAttempt' | 'runSubagentReplay' | 'repeatStop'>;
  sessionStore: ConversationStore;
}

export interface Conversation {
  state: SessionState;
  /** Only set if an existing conversation was loaded. */
  replayAttempt?: number;
  /** The agent is still working on a prompt that was sent over an earlier connection. */
  isMidTurn?: boolean;
}

export const errorName = (error: unknown): string => (error instanceof Error ? error.name : 'Error');

/** Logs one request of the initial handshake. It has no timeout of its own: the stall detector ends a silent connection. */
export async function handshake<T>(
  correlation: RemoteCorrelation,
  hop: string,
  pending: Promise<T>,
  acpSessionId?: string,
): Promise<T> {
  const logStep = (properties?: Record<string, unknown>) =>
    logLifecycle(log, correlation, 'handshake', { hop, ...(acpSessionId && { acpSessionId }), ...properties });
  logStep();
  try {
    const answer = await pending;
    logStep({ ok: true });
    return answer;
  } catch (error) {
    logStep({ ok: false, error: errorName(error) });
    throw error;
  }
}

export async function openConversation(connection: AcpConnection, deps: ConversationDeps): Promise<Conversation> {
  const { session, sessionStore } = deps;
  // An earlier connection attempt may have created the conversation after `session` was read.
  const record = await sessionStore.get(session.id);
  const acpSessionId = record?.acpSessionId ?? session.acpSessionId;
  const cwd = record?.cwd ?? session.cwd ?? '';
  return acpSessionId
    ? loadConversation(connection, deps, acpSessionId, cwd)
    : { state: await createConversation(connection, deps, cwd) };
}

async function loadConversation(
  connection: AcpConnection,
  deps: ConversationDeps,
  acpSessionId: string,
  cwd: string,
): Promise<Conversation> {
  const { session, correlation, provider } = deps;
  const request = { sessionId: acpSessionId, cwd, mcpServers: [] };
  const send = (params: LoadSessionRequest) =>
    handshake(correlation, 'session/load', connection.loadSession(params), acpSessionId);
  let isMidTurn = false;
  const load = async () => {
    try {
      return await send(request);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
    }
    // The agent rejects a conversation whose turn is still running, unless a flag is set. It gives no specific reason,
    // so retry with the flag after any rejection.
    isMidTurn = true;
    const endChecks = controlRunningTurn(connection, deps, acpSessionId);
    return send({ ...request, _meta: { [REATTACH_MID_TURN_META_KEY]: true } }).finally(endChecks);
  };
  const replayAttempt = provider.nextSubagentReplayAttempt(acpSessionId);
  try {
    const response = await provider.runSubagentReplay(acpSessionId, load, replayAttempt, connection.signal);
    return { state: buildSessionState(acpSessionId, response, cwd, session.id), replayAttempt, isMidTurn };
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
    log.error({ ...correlation, acpSessionId }, 'session/load rejected by the harness', error);
    throw new RemoteSessionLostError(
      `The conversation for the session on remote workspace '${correlation.workspaceId}' could not be restored. ` +
        'Start a new session for a fresh conversation.',
      error,
    );
  }
}

/**
 * The history of a running turn may take minutes to arrive. Meanwhile, the turn must not continue if the user stops it,
 * nor use rights that the user withdraws. After a restart of the application, the session isn't bound to its agent until
 * the history has arrived, so the user's choice only reaches the record, which is therefore checked regularly. Returns a
 * function that ends the checks.
 */
function controlRunningTurn(
  connection: AcpConnection,
  { session, correlation, provider, sessionStore }: ConversationDeps,
  acpSessionId: string,
): () => void {
  let mode: PermissionMode | undefined;
  const control = () => {
    provider.repeatStop(connection, acpSessionId);
    const chosen = sessionStore.permissionModeOf(session.id) ?? session.permissionMode;
    if (chosen !== mode) void setPermissionMode(connection, acpSessionId, chosen, correlation);
    mode = chosen;
  };
  control();
  const timer = setInterval(control, LOADING_CHECK_MS);
  return () => clearInterval(timer);
}

async function createConversation(
  connection: AcpConnection,
  { session, correlation, sessionStore }: ConversationDeps,
  cwd: string,
): Promise<SessionState> {
  const response = await handshake(correlation, 'session/new', connection.newSession({ cwd, mcpServers: [] }));
  const { sessionId: acpSessionId } = response;
  // Store the id immediately. If a later step fails, the next attempt must find this conversation instead of creating
  // another one.
  await recordConversation(sessionStore, session, acpSessionId, correlation);
  const state = buildSessionState(acpSessionId, response, cwd, session.id);
  const changed = await setPermissionMode(connection, acpSessionId, session.permissionMode, correlation);
  if (changed) {
    const option = { configId: PERMISSION_MODE_OPTION_ID, value: session.permissionMode };
    // If the agent didn't accept the mode, the next prompt sets it again.
    const value = readCurrentValue(changed.configOptions, option.configId) ?? option.value;
    applyConfigOptionResponse(state, changed, { ...option, value });
  }
  return state;
}

/**
 * Returns undefined if the agent refuses. That doesn't end the connection: once it is ready, the mode is set again, and
 * the user is told if the agent still refuses.
 */
async function setPermissionMode(
  connection: AcpConnection,
  acpSessionId: string,
  value: PermissionMode,
  correlation: RemoteCorrelation,
): Promise<SetSessionConfigOptionResponse | undefined> {
  const option = { sessionId: acpSessionId, configId: PERMISSION_MODE_OPTION_ID, value };
  try {
    const answer = connection.setSessionConfigOption(option);
    return await handshake(correlation, 'session/set_config_option', answer, acpSessionId);
  } catch (error) {
    log.error({ ...correlation, acpSessionId }, 'the permission mode could not be set', error);
    return undefined;
  }
}

async function recordConversation(
  sessionStore: ConversationStore,
  { id, projectId }: Session,
  acpSessionId: string,
  correlation: RemoteCorrelation,
): Promise<void> {
  try {
    const updated = await sessionStore.updateSession(projectId, id, { acpSessionId });
    if (!updated) throw new Error('the session record disappeared or its project mismatched');
  } catch (error) {
    const failed = `Could not record the ACP conversation id for the session on remote workspace '${correlation.workspaceId}'`;
    log.error({ ...correlation, acpSessionId }, failed, error);
    throw new RemoteSessionError(retryCopy(failed), error);
  }
  log.info({ ...correlation, acpSessionId }, 'attached over the remote workspace door; ACP conversation id recorded');
}
