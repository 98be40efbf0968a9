// Binds a stored session to an agent, and applies the chosen model and permission mode there.
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { remoteErrorKind } from '@/main/remote/sessions/sessionConnection';
import type { SessionStartRequest, SessionStartResult } from '@/main/sessionProvider/handler/handlerTypes';
import type { SessionState } from '@/main/sessionProvider/types';
import { hasBegun } from '@/main/sessions/harnessLog';
import { PERMISSION_MODE_OPTION_ID } from '@/shared/acp/configOptions';
import { getSessionModel, type PermissionMode, type Session } from '@/shared/types/session';
import type { MessageSenderDeps } from './collaborators';
import { settingChanges } from './pendingSends';

const log = createLogger('messageSender');
const configLog = createLogger('messageSender.configSync');

const CONVERSATION_LOST = "The agent could not load this conversation, so it won't remember what was said before.";

/** Where the session runs, or why its remote workspace can't run it. */
export type SessionBinding = Exclude<SessionStartResult, { kind: 'local' }> | { kind: 'local'; state: SessionState };

/**
 * Returns `undefined` if the agent was stopped in the meantime. If the agent began a new conversation, its id is
 * stored.
 */
export async function getAndPersistSessionState(
  { acpHandler, sessionStore, pageMessenger }: MessageSenderDeps,
  request: SessionStartRequest,
): Promise<SessionBinding | undefined> {
  const result = await acpHandler.ensureSession(request);
  if (result.kind === 'remote') return result;
  const { state } = result;
  if (!state) return undefined;
  const { acpSessionId } = state;
  if (acpSessionId !== request.acpSessionId) {
    const { cwd, sessionId, acpSessionId: lostId } = request;
    // If the first prompt was refused, for example because the user was signed out, nothing is lost.
    if (lostId && (await hasBegun(await sessionStore.get(sessionId), cwd, lostId)))
      pageMessenger.post({ type: 'notify', level: 'warn', message: CONVERSATION_LOST });
    log.info({ sessionId: request.sessionId }, `send: persisting acpSessionId=${acpSessionId}`);
    await sessionStore
      .updateSessionId(request.sessionId, acpSessionId)
      .catch((error: unknown) =>
        log.error({ sessionId: request.sessionId }, 'acpSessionId could not be stored', error),
      );
  }
  return { ...result, state };
}

/** All operations open a conversation in the same way, because the next prompt continues in it. */
export async function sessionStartRequest(
  { mcpServersFor, systemPromptFor }: MessageSenderDeps,
  record: Session,
  cwd: string,
): Promise<SessionStartRequest> {
  return {
    cwd,
    sessionId: record.id,
    acpSessionId: record.acpSessionId,
    applyMemoryDefault: record.scope === 'chat',
    appendSystemPrompt: await systemPromptFor?.(record),
    mcpServers: mcpServersFor?.(record),
  };
}

export interface SessionConfig {
  permissionMode: PermissionMode;
  /** Empty for the agent's own default. */
  modelId: string;
}

/** Changes the settings that differ, once the agent has answered all earlier changes. */
export function applySettings(
  { acpHandler }: MessageSenderDeps,
  sessionId: string,
  settings: () => Partial<SessionConfig> | Promise<Partial<SessionConfig>>,
): Promise<void> {
  return settingChanges.enqueue(sessionId, async () => {
    const { permissionMode } = await settings();
    const state = acpHandler.getSessionState(sessionId);
    if (!state) return;
    const { acpSessionId } = state;
    if (permissionMode && state.permissionMode !== permissionMode) {
      configLog.info({ acpSessionId, from: state.permissionMode, to: permissionMode }, 'updating permission mode');
      await acpHandler.setSessionConfigOption(acpSessionId, {
        configId: PERMISSION_MODE_OPTION_ID,
        value: permissionMode,
      });
    }
    // The user may have chosen another one in the meantime.
    const { modelId } = await settings();
    if (modelId && state.modelId !== modelId) {
      configLog.info({ acpSessionId, from: state.modelId, to: modelId }, 'updating model');
      await acpHandler.setModel(acpSessionId, modelId);
    }
  });
}

/** Call this after a queued prompt, because the agent may continue by itself. */
export async function restoreSettings(deps: MessageSenderDeps, sessionId: string): Promise<void> {
  try {
    await applySettings(deps, sessionId, async () => {
      const record = await deps.sessionStore.get(sessionId);
      return record ? { permissionMode: record.permissionMode, modelId: getSessionModel(record) } : {};
    });
  } catch (error) {
    deps.pageMessenger.post({ type: 'notify', level: 'warn', message: errorMessage(error) });
  }
}

/**
 * Replaces a stored or default model that the agent no longer offers; otherwise every prompt would fail. Uses the first
 * available one of `fallbacks`, or else the agent's current model, and tells the user. Returns the new model's id, or
 * `undefined` if nothing had to change.
 */
export async function replaceRetiredModel(
  { sessionStore, pageMessenger }: MessageSenderDeps,
  sessionId: string,
  { availableModels, modelId: current }: SessionState,
  { wanted, fallbacks }: { wanted: string; fallbacks: string[] },
): Promise<string | undefined> {
  const offered = (id: string | null) => availableModels.find(({ modelId }) => modelId === id);
  if (!wanted || wanted === current || offered(wanted)) return undefined;
  const other = [...fallbacks, current].map(offered).find(Boolean);
  if (!other) return undefined;
  const message = `"${wanted}" isn't available. This conversation continues with ${other.name}.`;
  pageMessenger.post({ type: 'notify', level: 'warn', message });
  pageMessenger.post({ type: 'modelChanged', sessionId, modelId: other.modelId });
  await sessionStore
    .addModelHistoryEntry(sessionId, other.modelId)
    .catch((error: unknown) => log.error({ sessionId }, 'the model could not be stored', error));
  return other.modelId;
}

export function reportRefusal({ pageMessenger }: MessageSenderDeps, sessionId: string, refusal: Error): void {
  log.warn({ sessionId }, `remote-session state refused the send: ${refusal.message}`);
  const text = refusal.message;
  const kind = remoteErrorKind(refusal);
  // Any other kind would be shown as a lost connection, although the cause may be the user's branch or project.
  pageMessenger.error(sessionId, kind === 'remote_dead' ? { text, kind } : text);
}
