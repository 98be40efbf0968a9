// The conversation: prompts, steers and stops, new sessions, model and permission mode, and answers to the agent's
// requests.
import { z } from 'zod';
import { addAllocBytes } from '@/main/core/diagnostics/memory/counters';
import { withDeadline } from '@/main/core/withDeadline';
import { emitTabState } from '@/main/orchestration/sessionLists';
import { PERMISSION_OPTION_KINDS, type PermissionOptionKind } from '@/shared/acp/protocol';
import { STEER_INJECTED } from '@/shared/acp/results';
import { type FileAttachment, fileAttachmentSchema } from '@/shared/types/attachment';
import { newSessionSchema, permissionModeSchema, sessionScopeSchema, type Session } from '@/shared/types/session';
import { deriveSessionTitle } from '@/shared/utils/sessions';
import { onWithAttachments } from './inlineAttachments';
import { type Handlers, InvalidIpcPayloadError, on } from './registerHandler';
import { placeNewSession, resolveSendCwd } from './sessionWorkspace';
import { followPrompt } from './unsentHandlers';
import type { IpcServices } from './services';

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
    isQueued: z.boolean().optional(),
    cwd: z.string(),
    scope: sessionScopeSchema,
    projectId: z.string().optional(),
  }),
  sessionId: id,
});
const steerSchema = sessionTargetSchema.extend({
  steerPrompt: id,
  attachments: attachmentsSchema,
  promptId: id.optional(),
});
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

function permissionOptionKind(kind: string): PermissionOptionKind {
  const known = PERMISSION_OPTION_KINDS.find((option) => option === kind);
  if (known) return known;
  const issue = `kind: expected one of ${PERMISSION_OPTION_KINDS.join(', ')}, got "${kind}"`;
  throw new InvalidIpcPayloadError('approveToolCall', [issue]);
}

// ---- Handlers

export function messageHandlers(services: IpcServices): Handlers {
  const { acpHandler, messageSender, sessionManager, sessionSwitch, sessionStatusPolicy } = services;
  const acpSessionIdOf = (sessionId: string) => resolveBoundAcpSessionId(services, sessionId);
  /** Synchronous for an open session, so that a prompt that is sent later can't overtake the choice. */
  const withFileId = (id: string, choose: (fileId: string) => Promise<void>) =>
    sessionManager.findScopeForSessionId(id) ? choose(id) : sessionManager.resolveFileId(id).then(choose);
  return {
    send: onWithAttachments(services, sendSchema, ({ message, context, sessionId }) => {
      countAttachments(message.attachments);
      const resolveCwd = (session: Session) => resolveSendCwd(services, session, context.projectId);
      const sent = messageSender.send(message, context, sessionId, resolveCwd);
      return followPrompt(services, message.id, sent, (outcome) => outcome === 'delivered');
    }),
    steer: onWithAttachments(services, steerSchema, ({ sessionId, steerPrompt, attachments, promptId }) => {
      countAttachments(attachments);
      const sent = messageSender.steers.send(sessionId, steerPrompt, attachments);
      return followPrompt(services, promptId, sent, ({ status }) => status === STEER_INJECTED);
    }),
    compactSession: on(compactSessionSchema, async ({ sessionId, instructions }) => {
      // This has a time limit, because the session accepts no prompt while it opens, and the user can't stop it.
      const late = 'The agent took too long to open the conversation. Try again.';
      const acpSessionId = await withDeadline(COMPACT_OPEN_TIMEOUT_MS, acpSessionIdOf(sessionId), late);
      return acpHandler.compactSession(acpSessionId, instructions);
    }),
    abortCompaction: on(sessionTargetSchema, async ({ sessionId }) =>
      acpHandler.abortCompaction(await acpSessionIdOf(sessionId)),
    ),
    submitFeedback: on(submitFeedbackSchema, async ({ sessionId, sentiment, reason }) =>
      acpHandler.submitFeedback(await acpSessionIdOf(sessionId), sentiment, reason),
    ),
    abort: on(sessionTargetSchema, ({ sessionId }) => messageSender.abortSession(sessionId)),
    newSession: on(newSessionPayload, (request) => createSession(services, request)),
    switchTab: on(sessionTargetSchema, ({ sessionId }) => sessionSwitch.switch(sessionId)),
    readModelThinking: on(sessionTargetSchema, async ({ sessionId }) => {
      await acpHandler.readModelThinking(await acpSessionIdOf(sessionId));
    }),
    setModelThinking: on(setModelThinkingSchema, async ({ sessionId, modelId, value }) => {
      const applied = await acpHandler.setModelThinking(await acpSessionIdOf(sessionId), modelId, value);
      if (!applied) throw new Error('Thinking level change was not applied');
    }),
    setModel: on(setModelSchema, ({ modelId, sessionId }) =>
      withFileId(sessionId, (id) => messageSender.setModel(modelId, id)),
    ),
    setPermissionMode: on(setPermissionModeSchema, ({ permissionMode, sessionId }) =>
      withFileId(sessionId, (id) => messageSender.setPermissionMode(permissionMode, id)),
    ),
    approveToolCall: on(approveToolCallSchema, ({ toolCallId, approvalId = toolCallId, kind, optionId }) =>
      messageSender.resolveApproval(approvalId, permissionOptionKind(kind), optionId),
    ),
    markSessionSeen: on(sessionTargetSchema, ({ sessionId }) => sessionStatusPolicy.markSeen(sessionId)),
    elicitationResponse: on(elicitationResponseSchema, ({ id, value }) => messageSender.resolveElicitation(id, value)),
  };
}

function countAttachments(attachments: FileAttachment[] = []): void {
  for (const { data = '', content = '' } of attachments) {
    addAllocBytes('send_attachment', Math.floor((data.length * 3) / 4) + Buffer.byteLength(content));
  }
}

/**
 * Returns the agent's id for the session's conversation. Loads the conversation if it isn't open, but never begins a
 * new one.
 */
async function resolveBoundAcpSessionId(services: IpcServices, sessionId: string): Promise<string> {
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
  const result = await messageSender.open(session, session.cwd?.trim() || getDefaultCwd());
  const state = result.kind === 'local' ? result.state : null;
  if (state?.acpSessionId === acpSessionId) return acpSessionId;
  // The agent could not load the conversation and has begun a new one, which is useful only for a prompt.
  if (state && !messageSender.isBusy(sessionId)) await acpHandler.closeSession(sessionId, state.acpSessionId);
  throw new Error(`no active ACP session for ${sessionId}`);
}

async function createSession(
  services: IpcServices,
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
