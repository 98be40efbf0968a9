// Binds a stored session to an agent.
import { createLogger } from '@/main/core/logging';
import { remoteErrorKind } from '@/main/remote/sessions/sessionConnection';
import type { SessionStartRequest, SessionStartResult } from '@/main/sessionProvider/handler/handlerTypes';
import type { SessionState } from '@/main/sessionProvider/types';
import { hasBegun } from '@/main/sessions/harnessLog';
import type { Session } from '@/shared/types/session';
import type { MessageSenderDeps } from './collaborators';

const log = createLogger('messageSender');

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

/**
 * Replaces a stored or default model that the agent no longer offers; otherwise every prompt would fail. Uses the first
 * available one of `fallbacks`, or else the agent's current model, and tells the user. Returns the new model's id, or
 * `undefined` if nothing had to change.
 */
export async function replaceRetiredModel(
  { sessionStore, pageMessenger }: MessageSenderDeps,
  sessionId: string,
  { availableModels, modelId: current }: SessionState,
  { wanted, fallbacks }: { wanted: string; fallbacks: (string | undefined)[] },
): Promise<string | undefined> {
  const offered = (id: string | null | undefined) => availableModels.find(({ modelId }) => modelId === id);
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
