// Lists, reads, creates and changes session records for the page.
import type { FileHandle } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import type { CreateSessionInput } from '@/bridge/operations';
import { notStored } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { withFileInside } from '@/main/core/openFile';
import { emitSessionMetas } from '@/main/orchestration/sessionLists';
import { harnessSessionsRoot } from '@/main/sessions/harnessLog';
import { parseSessionJsonl } from '@/main/sessions/parseSessionLog';
import { toMeta } from '@/main/sessions/sessionMeta';
import { toTranscriptItems } from '@/main/sessions/transcript';
import {
  createSessionSchema,
  isRemoteSession,
  isSessionId,
  queuedMessageSchema,
  type Session,
  sessionPatchSchema,
} from '@/shared/types/session';
import type { TranscriptItem } from '@/shared/types/transcript';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { onWithAttachments } from './inlineAttachments';
import { type Handlers, on } from './registerHandler';
import { sessionDeletionHandlers } from './sessionDeletion';
import { placeNewSession } from './sessionWorkspace';
import type { IpcServices } from './services';

const log = createLogger('sessions');

const text = z.string().min(1);
const sessionFileSchema = z.object({ sessionId: z.string().refine(isSessionId, { message: 'not a session id' }) });
const updateSessionSchema = z.object({ projectId: z.string(), id: text, patch: sessionPatchSchema });
const queuedMessagesSchema = z.object({ sessionId: text, queuedMessages: z.array(queuedMessageSchema) });

export function sessionHandlers(services: IpcServices): Handlers {
  const { emit, messageSender, sessionStatusPolicy, sessionStore, sessionSwitch } = services;
  return {
    listSessions: on(z.object({ projectId: text }), ({ projectId }) => sessionStore.listProjectSessionMetas(projectId)),
    // Also sent as an event, for the other stores of the page.
    listSessionsMeta: () => emitSessionMetas(services),
    listAllSessionsMetas: () => sessionStore.listAllSessionsMetas(),
    readSessionJson: on(sessionFileSchema, ({ sessionId }) => sessionStore.readSessionJson(sessionId)),
    readHarnessSessionJsonl: on(sessionFileSchema, ({ sessionId }) => sessionStore.readHarnessSessionJsonl(sessionId)),
    readSubagentTranscript: on(z.object({ path: text }), ({ path }) => readSubagentTranscript(path)),
    subagentTranscriptVersion: on(z.object({ path: text }), ({ path }) => subagentTranscriptVersion(path)),
    createSession: on(createSessionSchema, async (input) => toMeta(await createSession(services, input))),
    createAndOpenSession: on(createSessionSchema, async (input) => {
      const time = performance.now();
      return toMeta(await createSession(services, input, ({ id }) => sessionSwitch.switch(id, time)));
    }),
    updateSession: on(updateSessionSchema, async ({ projectId, id, patch }) => {
      const session = await sessionStore.updateSession(projectId, id, patch);
      if (!session) log.warn({ sessionId: id, projectId }, 'updateSession rejected — no session matched');
      emit({ type: 'sessionsChanged', projectId });
      if (patch.archived === false && session?.status === 'in-progress') void sessionStatusPolicy.unarchived(id);
      return session && toMeta(session);
    }),
    updateQueuedMessages: onWithAttachments(services, queuedMessagesSchema, async ({ sessionId, queuedMessages }) => {
      const stored = await sessionStore.updateQueuedMessages(sessionId, queuedMessages);
      // A deleted session doesn't need its queue.
      if (!stored && sessionStore.findMetaSync(sessionId)) throw notStored('The queued messages');
      // The user is waiting for the turn to end. If it has lost its connection to a remote workspace, reconnect now.
      if (!stored || !isRemoteSession(stored) || !messageSender.isStreaming(sessionId)) return;
      const reconnected = messageSender.connect(stored, true);
      reconnected.catch((error: unknown) => log.warn({ sessionId }, 'could not reconnect', error));
    }),
    ...sessionDeletionHandlers(services),
  };
}

async function createSession(
  services: IpcServices,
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
