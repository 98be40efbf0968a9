// Session records as the page lists, reads, creates, changes and deletes them.
import fs from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import type { ConfigManager } from '@/main/core/config/configManager';
import { createLogger } from '@/main/core/logging';
import type { MessageSender } from '@/main/messageSender/messageSender';
import {
  emitSessionMetas,
  emitTabState,
  type SessionListServices,
  toMetaView,
} from '@/main/orchestration/sessionLists';
import type { SessionManager } from '@/main/orchestration/sessionManager';
import type { SessionSwitchService } from '@/main/orchestration/sessionSwitch';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import { harnessSessionsRoot } from '@/main/sessions/harnessLog';
import { parseSessionJsonl } from '@/main/sessions/parseSessionLog';
import { toMeta } from '@/main/sessions/sessionMeta';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { toTranscriptItems } from '@/main/sessions/transcript';
import {
  codeModeSchema,
  isSessionId,
  LOCAL_SESSION_ENVIRONMENT,
  permissionModeSchema,
  queuedMessageSchema,
  type Session,
  sessionEnvironmentSchema,
  type SessionMeta,
  sessionScopeSchema,
} from '@/shared/types/session';
import type { TranscriptItem } from '@/shared/types/transcript';
import { baseRefSchema } from '@/shared/utils/gitRefs';
import type { Channels } from '@/shell/contract';
import { type AttachmentServices, withRecoveredAttachments } from './inlineAttachments';
import { registerHandler, validate } from './registerHandler';
import { purgeAndDeleteSession, type PurgeServices } from './sessionPurge';
import { resolveAndPersistSessionCwd, type WorkspaceServices } from './sessionWorkspace';

const log = createLogger('sessions');

export interface SessionHandlerServices
  extends SessionListServices, PurgeServices, WorkspaceServices, AttachmentServices {
  channels: Channels;
  host: PurgeServices['host'] & AttachmentServices['host'];
  acpHandler: Pick<AcpHandler, 'closeSession' | 'resolveSessionStartDecision'>;
  configManager: ConfigManager;
  messageSender: MessageSender;
  sessionManager: SessionManager;
  sessionStore: SessionStore;
  sessionSwitch: SessionSwitchService;
}

const text = z.string().min(1);
const sessionFileSchema = z.object({ sessionId: z.string().refine(isSessionId, { message: 'not a session id' }) });
const createSessionSchema = z.object({
  projectId: text,
  title: text,
  description: z.string().optional(),
  permissionMode: z.string().optional(),
  model: z.string().optional(),
  repo: z.string().optional(),
  mode: sessionScopeSchema.optional(),
  environment: sessionEnvironmentSchema.default(LOCAL_SESSION_ENVIRONMENT),
  baseRef: baseRefSchema.optional(),
  isWorktree: z.boolean(),
});
const updateSessionSchema = z.object({
  projectId: z.string(),
  id: text,
  patch: z.strictObject({
    title: z.string().optional(),
    description: z.string().optional(),
    id: z.string().nullish(),
    acpSessionId: z.string().nullish(),
    permissionMode: permissionModeSchema.optional(),
    codeMode: codeModeSchema.optional(),
    model: z.string().optional(),
    archived: z.boolean().optional(),
    pinned: z.boolean().optional(),
  }),
});
const queuedMessagesSchema = z.object({ sessionId: text, queuedMessages: z.array(queuedMessageSchema) });
const deleteSessionSchema = z.object({ projectId: z.string(), id: text, deleteWorktree: z.boolean().optional() });
const clearArchiveSchema = z.object({
  projectId: text,
  mode: sessionScopeSchema.optional(),
  deleteWorktrees: z.boolean().optional(),
  deleteWorktreesById: z.record(z.string(), z.boolean()).optional(),
});

/** Sessions that are deleted at the same time. */
const PURGE_BATCH_SIZE = 8;

export function registerSessionListHandlers(services: SessionListServices & { channels: Channels }): OperationName[] {
  // The page's other stores get the same list.
  return [registerHandler(services.channels, 'listSessionsMeta', () => emitSessionMetas(services))];
}

export function registerSessionHandlers(services: SessionHandlerServices): OperationName[] {
  const { channels, emit, sessionManager, sessionStore, sessionSwitch } = services;
  return [
    registerHandler(channels, 'listSessions', (payload) => {
      const { projectId } = validate('listSessions', z.object({ projectId: text }), payload);
      return sessionStore.listProjectSessionMetas(projectId).map(toMetaView);
    }),
    registerHandler(channels, 'listAllSessionsMetas', async () =>
      (await sessionStore.listAllSessionsMetas()).map(({ projectId, sessions }) => ({
        projectId,
        sessions: sessions.map(toMetaView),
      })),
    ),
    registerHandler(channels, 'readSessionJson', (payload) =>
      sessionStore.readSessionJson(validate('readSessionJson', sessionFileSchema, payload).sessionId),
    ),
    registerHandler(channels, 'readHarnessSessionJsonl', (payload) =>
      sessionStore.readHarnessSessionJsonl(validate('readHarnessSessionJsonl', sessionFileSchema, payload).sessionId),
    ),
    registerHandler(channels, 'readSubagentTranscript', (payload) =>
      readSubagentTranscript(validate('readSubagentTranscript', z.object({ path: text }), payload).path),
    ),
    registerHandler(channels, 'createSession', async (payload) => {
      const session = await createSession(services, validate('createSession', createSessionSchema, payload));
      return toMetaView(toMeta(session));
    }),
    registerHandler(channels, 'createAndOpenSession', async (payload) => {
      const input = validate('createAndOpenSession', createSessionSchema, payload);
      const session = await createSession(services, input, ({ id }) => sessionSwitch.switch(id));
      return toMetaView(toMeta(session));
    }),
    registerHandler(channels, 'updateSession', async (payload) => {
      const { projectId, id, patch } = validate('updateSession', updateSessionSchema, payload);
      const session = await sessionStore.updateSession(projectId, id, patch);
      if (session) sessionManager.notifySessionMetaChanged();
      else log.warn({ sessionId: id, projectId }, 'updateSession rejected — no session matched');
      emit({ type: 'sessionsChanged', projectId });
      return session && toMetaView(toMeta(session));
    }),
    registerHandler(channels, 'updateQueuedMessages', (payload) =>
      withRecoveredAttachments(services, payload, async (recovered) => {
        const { sessionId, queuedMessages } = validate('updateQueuedMessages', queuedMessagesSchema, recovered);
        const isStored = await sessionManager.persistQueuedMessages(sessionId, queuedMessages);
        // The queue of a deleted session is not missed.
        if (!isStored && sessionStore.findMetaSync(sessionId)) {
          throw new Error('The waiting prompts could not be stored. Check that the disk has room.');
        }
      }),
    ),
    registerHandler(channels, 'deleteSession', async (payload) => {
      const { projectId, id } = validate('deleteSession', deleteSessionSchema, payload);
      const session = await (projectId ? findInProject(services, projectId, id) : resolveGhostSession(services, id));
      const isStuck = session && !(await purgeAndDeleteSession(services, session));
      if (session) sessionManager.notifySessionMetaChanged();
      emit({ type: 'sessionsChanged', projectId: projectId || (session?.projectId ?? '') });
      if (isStuck) {
        throw new Error(`“${session.title}” could not be deleted. Check that its file can be written, then try again.`);
      }
    }),
    registerHandler(channels, 'clearArchivedSessions', (payload) =>
      clearArchivedSessions(services, validate('clearArchivedSessions', clearArchiveSchema, payload)),
    ),
  ];
}

async function clearArchivedSessions(
  services: SessionHandlerServices,
  { projectId, mode }: z.output<typeof clearArchiveSchema>,
): Promise<{ deletedCount: number }> {
  const { emit, sessionManager, sessionStore, sessionSwitch } = services;
  const archived = sessionStore
    .listProjectSessionMetas(projectId)
    .filter((session) => session.archived && (!mode || session.scope === mode));
  const { activeScope } = sessionManager;
  const wasOnScreen = archived.some(({ id }) => id === sessionManager.activeSessionIdForScope(activeScope));

  let deletedCount = 0;
  for (let start = 0; start < archived.length; start += PURGE_BATCH_SIZE) {
    const batch = archived.slice(start, start + PURGE_BATCH_SIZE);
    const outcomes = await Promise.all(batch.map((session) => purgeAndDeleteSession(services, session)));
    deletedCount += outcomes.filter(Boolean).length;
  }
  try {
    const nextId = sessionManager.activeSessionIdForScope(activeScope) ?? sessionManager.tabsForScope(activeScope)[0];
    if (wasOnScreen && nextId !== undefined) await sessionSwitch.switch(nextId);
    else emitTabState(services, activeScope);
  } finally {
    sessionManager.notifySessionMetaChanged();
    emit({ type: 'sessionsChanged', projectId });
  }
  if (deletedCount < archived.length) {
    throw new Error(
      'Some archived sessions could not be deleted. Check that their files can be written, then try again.',
    );
  }
  return { deletedCount };
}

async function createSession(
  services: SessionHandlerServices,
  { mode, ...input }: z.output<typeof createSessionSchema>,
  open?: (session: Session) => Promise<unknown>,
): Promise<Session> {
  const { configManager, emit, sessionManager, sessionStore } = services;
  const codeMode = mode === 'code' ? configManager.getConfig().preferences.code?.defaultCodeMode : undefined;
  try {
    const created = await sessionStore.createSession({ ...input, scope: mode, codeMode }).catch((cause: unknown) => {
      throw new Error('The session could not be stored. Check that the disk has room, then try again.', { cause });
    });
    const session = await placeSession(services, created);
    await open?.(session);
    return session;
  } finally {
    sessionManager.notifySessionMetaChanged();
    emit({ type: 'sessionsChanged', projectId: input.projectId });
  }
}

/** A session without a folder to work in is no use; only a remote one gets its folder later. */
async function placeSession(services: SessionHandlerServices, session: Session): Promise<Session> {
  try {
    return await resolveAndPersistSessionCwd(services, session);
  } catch (error) {
    if (session.environment.kind === 'remote') return session;
    await services.sessionManager.deleteSessionTab(session.id).catch((cleanupError: unknown) => {
      log.error({ sessionId: session.id }, 'createSession cleanup failed', cleanupError);
    });
    throw error;
  }
}

/** A record that cannot be read any more still stands in the lists, and that is enough to delete it. */
async function findInProject(
  { sessionStore }: SessionHandlerServices,
  projectId: string,
  id: string,
): Promise<Session | SessionMeta | null> {
  const session = await sessionStore.getSession(projectId, id);
  if (session || (await sessionStore.get(id))) return session;
  const meta = sessionStore.findMetaSync(id);
  return meta && (meta.projectId ?? '') === projectId ? meta : null;
}

/** By its id alone only a session may be deleted that no project owns any more. */
async function resolveGhostSession(
  services: SessionHandlerServices,
  id: string,
): Promise<Session | SessionMeta | null> {
  const { sessionStore, projectStore } = services;
  const meta = sessionStore.findMetaSync(id);
  const session = meta && (await findInProject(services, meta.projectId ?? '', id));
  if (!session) return null;
  const { projectId } = session;
  if (!(await projectStore.listProjects()).some((project) => project.id === projectId)) return session;
  log.warn({ id, projectId }, 'refused by-id delete of a project-owned session');
  return null;
}

async function readSubagentTranscript(file: string): Promise<TranscriptItem[] | null> {
  try {
    const log = await resolveSubagentTranscriptPath(file);
    if (!log) return null;
    const { messages, toolCallDurations, backgroundSettles } = parseSessionJsonl(await fs.readFile(log, 'utf8'));
    return toTranscriptItems(messages, toolCallDurations, backgroundSettles);
  } catch {
    return null;
  }
}

/** Only the harness's own logs may be read this way, whatever links say. */
async function resolveSubagentTranscriptPath(file: string): Promise<string | null> {
  if (!/\.jsonl$/i.test(file)) return null;
  const root = harnessSessionsRoot();
  if (!liesBelow(root, path.resolve(file))) return null;
  const realPath = await fs.realpath(file);
  const isLog = liesBelow(await fs.realpath(root), realPath) && (await fs.stat(realPath)).isFile();
  return isLog ? realPath : null;
}

function liesBelow(root: string, file: string): boolean {
  const relative = path.relative(root, file);
  return relative !== '' && relative !== '..' && !relative.startsWith(`..${path.sep}`) && !path.isAbsolute(relative);
}
