// Binds a stored session to the harness and brings the harness's settings for it in line with what was chosen.
import type { McpServer } from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import { remoteErrorKind } from '@/main/remote/sessions/sessionConnection';
import type { SessionStartRequest, SessionStartResult } from '@/main/sessionProvider/handler/handlerTypes';
import type { SessionState } from '@/main/sessionProvider/types';
import { PERMISSION_MODE_OPTION_ID } from '@/shared/acp/configOptions';
import type { PermissionMode, Session } from '@/shared/types/session';
import type { MessageSenderDeps } from './collaborators';

const log = createLogger('messageSender');
const configLog = createLogger('messageSender.configSync');

const CONVERSATION_LOST =
  'The agent could not load this conversation. It goes on without remembering what was said before.';

/** Runs here or in a remote workspace; or was refused there. */
export type SessionBinding = Exclude<SessionStartResult, { kind: 'local' }> | { kind: 'local'; state: SessionState };

/** Nothing when the harness was stopped meanwhile. A new conversation of the harness is noted on the record. */
export async function getAndPersistSessionState(
  { acpHandler, sessionManager, webviewMessenger }: MessageSenderDeps,
  request: SessionStartRequest,
): Promise<SessionBinding | undefined> {
  const result = await acpHandler.ensureSession(request);
  if (result.kind === 'remote') return result;
  const { state } = result;
  if (!state) return undefined;
  const { acpSessionId } = state;
  if (acpSessionId !== request.acpSessionId) {
    if (request.acpSessionId) webviewMessenger.post({ type: 'notify', level: 'warn', message: CONVERSATION_LOST });
    log.info({ sessionId: request.sessionId }, `send: persisting acpSessionId=${acpSessionId}`);
    await sessionManager
      .persistSessionId(request.sessionId, acpSessionId)
      .catch((error: unknown) =>
        log.error({ sessionId: request.sessionId }, 'acpSessionId could not be stored', error),
      );
  }
  return { ...result, state };
}

/** The request that binds a stored session. */
export function sessionStartRequest(record: Session, cwd: string, mcpServers: McpServer[] = []): SessionStartRequest {
  return {
    cwd,
    sessionId: record.id,
    acpSessionId: record.acpSessionId,
    applyMemoryDefault: record.scope === 'chat',
    ...(mcpServers.length > 0 && { mcpServers }),
  };
}

export interface SessionConfig {
  permissionMode: PermissionMode;
  /** Empty for the harness's own choice. */
  modelId: string;
}

export async function syncSessionConfig(
  { acpHandler }: MessageSenderDeps,
  state: SessionState,
  { permissionMode, modelId }: SessionConfig,
): Promise<void> {
  const { acpSessionId } = state;
  if (state.permissionMode !== permissionMode) {
    configLog.info({ acpSessionId, from: state.permissionMode, to: permissionMode }, 'send: updating permission mode');
    await acpHandler.setSessionConfigOption(acpSessionId, {
      configId: PERMISSION_MODE_OPTION_ID,
      value: permissionMode,
    });
  }
  if (modelId && state.modelId !== modelId) {
    configLog.info({ acpSessionId, from: state.modelId, to: modelId }, 'send: updating model');
    await acpHandler.setModel(acpSessionId, modelId);
  }
}

/**
 * A stored or default model that the harness offers no more must not keep every prompt from it. Answers the model that
 * takes its place, the first offered of `fallbacks` or else the harness's own, and tells the user; nothing for a model that stays.
 */
export async function replaceRetiredModel(
  { sessionManager, webviewMessenger }: MessageSenderDeps,
  sessionId: string,
  { availableModels, modelId: current }: SessionState,
  { wanted, fallbacks }: { wanted: string; fallbacks: string[] },
): Promise<string | undefined> {
  const offered = (id: string | null) => availableModels.find(({ modelId }) => modelId === id);
  if (!wanted || wanted === current || offered(wanted)) return undefined;
  const other = [...fallbacks, current].map(offered).find(Boolean);
  if (!other) return undefined;
  const message = `The agent does not offer the model "${wanted}". This conversation goes on with ${other.name}.`;
  webviewMessenger.post({ type: 'notify', level: 'warn', message });
  webviewMessenger.modelChanged(sessionId, other.modelId);
  await sessionManager
    .persistModel(sessionId, other.modelId)
    .catch((error: unknown) => log.error({ sessionId }, 'the model could not be stored', error));
  return other.modelId;
}

export function reportRefusal({ webviewMessenger }: MessageSenderDeps, sessionId: string, refusal: Error): void {
  log.warn({ sessionId }, `remote-session state refused the send: ${refusal.message}`);
  const text = refusal.message;
  const kind = remoteErrorKind(refusal);
  // Any other kind would name a lost connection, where the user's own branch or project may be at fault.
  webviewMessenger.error(sessionId, kind === 'remote_dead' ? { text, kind } : text);
}
