// Lists, reads, creates and changes session records for the page.
import type { FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import type { CreateSessionInput, OperationName } from '@/bridge/operations';
import type { ConfigManager } from '@/main/core/config/configManager';
import { notStored } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { withFileInside } from '@/main/core/openFile';
import type { MessageSender } from '@/main/messageSender/messageSender';
import { emitSessionMetas, type SessionListServices } from '@/main/orchestration/sessionLists';
import type { SessionManager } from '@/main/orchestration/sessionManager';
import type { SessionStatusPolicy } from '@/main/orchestration/sessionStatusPolicy';
import type { SessionSwitchService } from '@/main/orchestration/sessionSwitch';
import { harnessSessionsRoot } from '@/main/sessions/harnessLog';
import { parseSessionJsonl } from '@/main/sessions/parseSessionLog';
import { toMeta } from '@/main/sessions/sessionMeta';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { toTranscriptItems } from '@/main/sessions/transcript';
import {
  createSessionSchema,
  isSessionId,
  queuedMessageSchema,
  type Session,
  sessionPatchSchema,
} from '@/shared/types/session';
import type { TranscriptItem } from '@/shared/types/transcript';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import type { Channels } from '@/shell/contract';
import { type AttachmentServices, withRecoveredAttachments } from './inlineAttachments';
import { registerHandler, validate } from './registerHandler';
import { registerSessionDeletionHandlers, type SessionDeletionServices } from './sessionDeletion';
import { placeNewSession, type PlacementServices } from './sessionWorkspace';

const log = createLogger('sessions');

export interface SessionHandlerServices extends SessionDeletionServices, PlacementServices, AttachmentServices {
  host: PlacementServices['host'] & AttachmentServices['host'];
  acpHandler: PlacementServices['acpHandler'];
  configManager: ConfigManager;
  messageSender: MessageSender;
  sessionManager: SessionManager;
  sessionStatusPolicy: Pick<SessionStatusPolicy, 'unarchived'>;
  sessionStore: SessionStore;
  sessionSwitch: SessionSwitchService;
  unsentPrompts: UnsentPrompts;
}

const text = z.string().min(1);
const sessionFileSchema = z.object({ sessionId: z.string().refine(isSessionId, { message: 'not a session id' }) });
const updateSessionSchema = z.object({ projectId: z.string(), id: text, patch: sessionPatchSchema });
const queuedMessagesSchema = z.object({ sessionId: text, queuedMessages: z.array(queuedMessageSchema) });

export function registerSessionListHandlers(services: SessionListServices & { channels: Channels }): OperationName[] {
  // The list is also sent as an event, for the other stores of the page.
  return [registerHandler(services.channels, 'listSessionsMeta', () => emitSessionMetas(services))];
}

export function registerSessionHandlers(services: SessionHandlerServices): OperationName[] {
  const { channels, emit, sessionStatusPolicy, sessionStore, sessionSwitch } = services;
  return [
    registerHandler(channels, 'listSessions', (payload) => {
      const { projectId } = validate('listSessions', z.object({ projectId: text }), payload);
      return sessionStore.listProjectSessionMetas(projectId);
    }),
    registerHandler(channels, 'listAllSessionsMetas', () => sessionStore.listAllSessionsMetas()),
    registerHandler(channels, 'readSessionJson', (payload) =>
      sessionStore.readSessionJson(validate('readSessionJson', sessionFileSchema, payload).sessionId),
    ),
    registerHandler(channels, 'readHarnessSessionJsonl', (payload) =>
      sessionStore.readHarnessSessionJsonl(validate('readHarnessSessionJsonl', sessionFileSchema, payload).sessionId),
    ),
    registerHandler(channels, 'readSubagentTranscript', (payload) =>
      readSubagentTranscript(validate('readSubagentTranscript', z.object({ path: text }), payload).path),
    ),
    registerHandler(channels, 'subagentTranscriptVersion', (payload) =>
      subagentTranscriptVersion(validate('subagentTranscriptVersion', z.object({ path: text }), payload).path),
    ),
    registerHandler(channels, 'createSession', async (payload) => {
      const session = await createSession(services, validate('createSession', createSessionSchema, payload));
      return toMeta(session);
    }),
    registerHandler(channels, 'createAndOpenSession', async (payload) => {
      const input = validate('createAndOpenSession', createSessionSchema, payload);
      const open = sessionSwitch.expectSession(input.scope ?? 'code');
      const session = await createSession(services, input, ({ id }) => open(id));
      return toMeta(session);
    }),
    registerHandler(channels, 'updateSession', async (payload) => {
      const { projectId, id, patch } = validate('updateSession', updateSessionSchema, payload);
      const session = await sessionStore.updateSession(projectId, id, patch);
      if (!session) log.warn({ sessionId: id, projectId }, 'updateSession rejected — no session matched');
      emit({ type: 'sessionsChanged', projectId });
      if (patch.archived === false && session?.status === 'in-progress') void sessionStatusPolicy.unarchived(id);
      return session && toMeta(session);
    }),
    registerHandler(channels, 'updateQueuedMessages', (payload) =>
      withRecoveredAttachments(services, payload, async (recovered) => {
        const { sessionId, queuedMessages } = validate('updateQueuedMessages', queuedMessagesSchema, recovered);
        const stored = await sessionStore.updateQueuedMessages(sessionId, queuedMessages);
        // A deleted session doesn't need its queue.
        if (!stored && sessionStore.findMetaSync(sessionId)) throw notStored('The queued messages');
      }),
    ),
    ...registerSessionDeletionHandlers(services),
  ];
}

async function createSession(
  services: SessionHandlerServices,
  { promptId, ...input }: CreateSessionInput,
  open?: (session: Session) => Promise<unknown>,
): Promise<Session> {
  const { configManager, emit, sessionStore, unsentPrompts } = services;
  const codeMode = input.scope === 'code' ? configManager.getConfig().preferences.code?.defaultCodeMode : undefined;
  try {
    const id = unsentPrompts.newSessionId(promptId);
    const created = await sessionStore.createSession({ ...input, id, codeMode }).catch((cause: unknown) => {
      throw notStored('The session', cause);
    });
    const session = await placeNewSession(services, created);
    await open?.(session);
    return session;
  } finally {
    emit({ type: 'sessionsChanged', projectId: input.projectId });
  }
}

async function readSubagentTranscript(file: string): Promise<TranscriptItem[] | null> {
  try {
    const text = await withSubagentLog(file, (log) => log.readFile('utf8'));
    if (text === null) return null;
    const { messages, toolCallDurations, backgroundSettles } = parseSessionJsonl(text);
    return toTranscriptItems(messages, toolCallDurations, backgroundSettles);
  } catch {
    return null;
  }
}

const subagentTranscriptVersion = (file: string): Promise<string | null> =>
  withSubagentLog(file, async (log) => {
    const { ino, mtimeMs, size } = await log.stat();
    return `${ino} ${mtimeMs} ${size}`;
  }).catch(() => null);

/** Opens only the agent's own logs, even if the path contains links. */
async function withSubagentLog<T>(file: string, use: (log: FileHandle) => Promise<T>): Promise<T | null> {
  const root = harnessSessionsRoot();
  const isLog = /\.jsonl$/i.test(file) && workspaceRelativePath(root, path.resolve(file)) !== null;
  return isLog ? withFileInside(root, file, use) : null;
}
