// The conversation: prompts, steers and stops, new sessions, model and permission mode, and answers to the agent's
// requests.
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import { addAllocBytes } from '@/main/core/diagnostics/memory/counters';
import { withDeadline } from '@/main/core/withDeadline';
import type { MessageSender } from '@/main/messageSender/messageSender';
import { emitTabState, type TabServices } from '@/main/orchestration/sessionLists';
import type { SessionManager } from '@/main/orchestration/sessionManager';
import type { SessionSwitchService } from '@/main/orchestration/sessionSwitch';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { PERMISSION_OPTION_KINDS, type PermissionOptionKind } from '@/shared/acp/protocol';
import { type FileAttachment, fileAttachmentSchema } from '@/shared/types/attachment';
import { newSessionSchema, permissionModeSchema, sessionScopeSchema, type Session } from '@/shared/types/session';
import { deriveSessionTitle } from '@/shared/utils/sessions';
import type { Channels } from '@/shell/contract';
import { type AttachmentServices, withRecoveredAttachments } from './inlineAttachments';
import { InvalidIpcPayloadError, registerHandler, validate } from './registerHandler';
import { placeNewSession, type PlacementServices, resolveSendCwd } from './sessionWorkspace';
import { followPrompt } from './unsentHandlers';

export interface MessageServices extends PlacementServices, AttachmentServices, TabServices {
  channels: Channels;
  host: PlacementServices['host'] & AttachmentServices['host'];
  acpHandler: Pick<
    AcpHandler,
    | 'abortCompaction'
    | 'closeSession'
    | 'compactSession'
    | 'disposeDiscoverySession'
    | 'ensureSession'
    | 'getSessionState'
    | 'readModelThinking'
    | 'resolveSessionStartDecision'
    | 'setModelThinking'
    | 'steer'
    | 'submitFeedback'
  >;
  messageSender: Pick<
    MessageSender,
    | 'abortSession'
    | 'isBusy'
    | 'resolveApproval'
    | 'resolveElicitation'
    | 'send'
    | 'setModel'
    | 'setPermissionMode'
    | 'streamingSessionIds'
  >;
  sessionManager: SessionManager;
  sessionStore: SessionStore;
  sessionSwitch: Pick<SessionSwitchService, 'enqueue' | 'pageCount' | 'returnPrompt' | 'switch'>;
  sessionStatusPolicy: { markSeen(sessionId: string): Promise<void> };
  unsentPrompts: UnsentPrompts;
}

const COMPACT_OPEN_TIMEOUT_MS = 60_000;

// ---- Payloads

const id = z.string().min(1);
const sessionTargetSchema = z.object({ sessionId: id });
const attachmentsSchema = z.array(fileAttachmentSchema).optional();
const sendSchema = z.object({
  message: z.object({ id: id.optional(), text: z.string(), attachments: attachmentsSchema }),
  context: z.object({
    permissionMode: permissionModeSchema,
    modelId: z.string(),
    cwd: z.string(),
    scope: sessionScopeSchema,
    projectId: z.string().optional(),
  }),
  sessionId: id,
});
const steerSchema = z.object({ sessionId: id, steerPrompt: id, attachments: attachmentsSchema });
const submitFeedbackSchema = z.object({
  sentiment: z.enum(['positive', 'negative']),
  reason: id.optional(),
  sessionId: id,
});
const compactSessionSchema = z.object({ sessionId: id, instructions: id.optional() });
const setModelSchema = z.object({ modelId: id, sessionId: id });
const setModelThinkingSchema = z.object({ modelId: id, sessionId: id, value: id });
const setPermissionModeSchema = z.object({ permissionMode: permissionModeSchema, sessionId: id });
const approveToolCallSchema = z.object({
  toolCallId: id,
  approvalId: id.optional(),
  kind: id,
  optionId: z.string().optional(),
});
const elicitationResponseSchema = z.object({
  id: z.string().min(1),
  value: z.object({ value: z.union([z.string(), z.boolean()]).optional(), cancelled: z.boolean() }),
});
const newSessionPayload = newSessionSchema.extend({ draft: z.string().optional() });
const switchTabSchema = z.object({ sessionId: id, draft: z.string().optional() });

function permissionOptionKind(kind: string): PermissionOptionKind {
  const known = PERMISSION_OPTION_KINDS.find((option) => option === kind);
  if (known) return known;
  const issue = `kind: expected one of ${PERMISSION_OPTION_KINDS.join(', ')}, got "${kind}"`;
  throw new InvalidIpcPayloadError('approveToolCall', [issue]);
}

// ---- Handlers

export function registerMessageHandlers(services: MessageServices): OperationName[] {
  const { channels, acpHandler, messageSender, sessionManager, sessionSwitch, sessionStatusPolicy } = services;
  return [
    registerSendHandler(services),
    registerHandler(channels, 'steer', (payload) =>
      withRecoveredAttachments(services, payload, (recovered) => {
        const { sessionId, steerPrompt, attachments } = validate('steer', steerSchema, recovered);
        countAttachments(attachments);
        return acpHandler.steer(sessionId, steerPrompt, attachments);
      }),
    ),
    ...registerCompactHandlers(services),
    registerSubmitFeedbackHandler(services),
    registerHandler(channels, 'abort', (payload) =>
      messageSender.abortSession(validate('abort', sessionTargetSchema, payload).sessionId),
    ),
    registerHandler(channels, 'newSession', (payload) =>
      createSession(services, validate('newSession', newSessionPayload, payload ?? {})),
    ),
    registerHandler(channels, 'switchTab', async (payload) => {
      const { sessionId, draft } = validate('switchTab', switchTabSchema, payload);
      await sessionSwitch.switch(sessionId, draft);
    }),
    registerHandler(channels, 'readModelThinking', async (payload) => {
      const { sessionId } = validate('readModelThinking', sessionTargetSchema, payload);
      await acpHandler.readModelThinking(await resolveBoundAcpSessionId(services, sessionId));
    }),
    registerHandler(channels, 'setModelThinking', async (payload) => {
      const { sessionId, modelId, value } = validate('setModelThinking', setModelThinkingSchema, payload);
      const acpSessionId = await resolveBoundAcpSessionId(services, sessionId);
      const applied = await acpHandler.setModelThinking(acpSessionId, modelId, value);
      if (!applied) throw new Error('Thinking level change was not applied');
    }),
    registerHandler(channels, 'setModel', async (payload) => {
      const { modelId, sessionId } = validate('setModel', setModelSchema, payload);
      await messageSender.setModel(modelId, await sessionManager.resolveFileId(sessionId));
    }),
    registerHandler(channels, 'setPermissionMode', async (payload) => {
      const { permissionMode, sessionId } = validate('setPermissionMode', setPermissionModeSchema, payload);
      await messageSender.setPermissionMode(permissionMode, await sessionManager.resolveFileId(sessionId));
    }),
    registerHandler(channels, 'approveToolCall', (payload) => {
      const answer = validate('approveToolCall', approveToolCallSchema, payload);
      const { toolCallId, approvalId = toolCallId, kind, optionId } = answer;
      messageSender.resolveApproval(approvalId, permissionOptionKind(kind), optionId);
    }),
    registerHandler(channels, 'markSessionSeen', (payload) =>
      sessionStatusPolicy.markSeen(validate('markSessionSeen', sessionTargetSchema, payload).sessionId),
    ),
    registerHandler(channels, 'elicitationResponse', (payload) => {
      const { id, value } = validate('elicitationResponse', elicitationResponseSchema, payload);
      messageSender.resolveElicitation(id, value);
    }),
  ];
}

function countAttachments(attachments: FileAttachment[] = []): void {
  for (const { data = '', content = '' } of attachments) {
    addAllocBytes('send_attachment', Math.floor((data.length * 3) / 4) + Buffer.byteLength(content));
  }
}

export function registerSendHandler(services: MessageServices): OperationName {
  return registerHandler(services.channels, 'send', (payload) =>
    withRecoveredAttachments(services, payload, (recovered) => {
      const { message, context, sessionId } = validate('send', sendSchema, recovered);
      countAttachments(message.attachments);
      const resolveCwd = (session: Session) => resolveSendCwd(services, session, context.projectId);
      const sent = services.messageSender.send(message, context, sessionId, resolveCwd);
      return message.id === undefined ? sent : followPrompt(services, message.id, sent);
    }),
  );
}

export function registerCompactHandlers(services: MessageServices): OperationName[] {
  const { channels, acpHandler } = services;
  return [
    registerHandler(channels, 'compactSession', async (payload) => {
      const { sessionId, instructions } = validate('compactSession', compactSessionSchema, payload);
      // This has a time limit, because the session accepts no prompt while it opens, and the user can't stop it.
      const opening = resolveBoundAcpSessionId(services, sessionId);
      const late = 'The agent took too long to open the conversation. Try again.';
      return acpHandler.compactSession(await withDeadline(COMPACT_OPEN_TIMEOUT_MS, opening, late), instructions);
    }),
    registerHandler(channels, 'abortCompaction', async (payload) => {
      const { sessionId } = validate('abortCompaction', sessionTargetSchema, payload);
      return acpHandler.abortCompaction(await resolveBoundAcpSessionId(services, sessionId));
    }),
  ];
}

export function registerSubmitFeedbackHandler(services: MessageServices): OperationName {
  return registerHandler(services.channels, 'submitFeedback', async (payload) => {
    const { sessionId, sentiment, reason } = validate('submitFeedback', submitFeedbackSchema, payload);
    return services.acpHandler.submitFeedback(await resolveBoundAcpSessionId(services, sessionId), sentiment, reason);
  });
}

/**
 * Returns the agent's id for the session's conversation. Loads the conversation if it isn't open, but never begins a
 * new one.
 */
async function resolveBoundAcpSessionId(services: MessageServices, sessionId: string): Promise<string> {
  const { acpHandler, messageSender, sessionStore, getDefaultCwd } = services;
  const bound = acpHandler.getSessionState(sessionId);
  if (bound) return bound.acpSessionId;
  const session = await sessionStore.get(sessionId);
  const acpSessionId = session?.acpSessionId;
  if (!session || !acpSessionId) throw new Error(`no active ACP session for ${sessionId}`);
  if (session.environment.kind === 'remote') {
    throw new Error(
      `The session runs on remote workspace '${session.environment.workspaceId}'. ` +
        'Abort and compaction are not wired up in this dev preview yet.',
    );
  }
  const result = await acpHandler.ensureSession({
    cwd: session.cwd?.trim() || getDefaultCwd(),
    sessionId,
    acpSessionId,
    applyMemoryDefault: session.scope === 'chat',
  });
  const state = result.kind === 'local' ? result.state : null;
  if (state?.acpSessionId === acpSessionId) return acpSessionId;
  // The agent could not load the conversation and has begun a new one, which is useful only for a prompt.
  if (state && !messageSender.isBusy(sessionId)) await acpHandler.closeSession(sessionId, state.acpSessionId);
  throw new Error(`no active ACP session for ${sessionId}`);
}

async function createSession(
  services: MessageServices,
  { draft, promptId, scope = 'chat', ...options }: z.output<typeof newSessionPayload>,
): Promise<{ sessionId: string }> {
  const session = await services.sessionManager.newSession(scope, {
    ...options,
    id: services.unsentPrompts.newSessionId(promptId),
    ...(draft !== undefined && { title: deriveSessionTitle(draft), firstPrompt: draft }),
  });
  if (!session) throw new Error('Failed to create conversation');
  try {
    await placeNewSession(services, session);
  } finally {
    emitTabState(services, scope);
  }
  return { sessionId: session.id };
}
