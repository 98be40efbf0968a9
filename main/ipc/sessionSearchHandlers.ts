// Searches past conversations, and adopts those that only the agent knows.
import path from 'node:path';
import { z } from 'zod';
import { KeyedQueue } from '@/main/core/keyedWriteQueue';
import { findHarnessSession, searchSessions, warmSearchCache } from '@/main/sessions/search/sessionSearch';
import { LOCAL_SESSION_ENVIRONMENT, type SessionScope } from '@/shared/types/session';
import { sessionDisplayTitle } from '@/shared/utils/sessions';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

/** Leaves time for the application's startup. */
const WARM_UP_DELAY_MS = 3000;

const MAX_QUERY_CHARS = 200;
const searchSchema = z.object({
  query: z.string().trim().min(2),
  limit: z.int().min(1).max(50).default(15),
});
const adoptSchema = z.object({ harnessSessionId: z.string().trim().min(8).max(120) });

export function sessionSearchHandlers(services: IpcServices): Handlers {
  const { sessionStore } = services;
  const searches = new KeyedQueue();
  // If a conversation is adopted twice at the same time, both requests return the same session.
  const adoptions = new KeyedQueue();
  // A search that arrives in the meantime waits in the same queue, so that the logs aren't read twice.
  setTimeout(() => void searches.enqueue('', warmSearchCache).catch(() => {}), WARM_UP_DELAY_MS).unref();
  return {
    searchSessions: on(searchSchema, ({ query, limit }) => {
      // The search overlay shows this error, e.g. if the user has pasted a whole page.
      if (query.length > MAX_QUERY_CHARS)
        throw new Error(`This search is too long. Use at most ${MAX_QUERY_CHARS} characters.`);
      const metas = sessionStore.listMeta();
      return searches.enqueue('', () => searchSessions(query, limit, { metas }));
    }),
    adoptHarnessSession: on(adoptSchema, ({ harnessSessionId }) =>
      adoptions.enqueue(harnessSessionId, () => adopt(services, harnessSessionId)),
    ),
  };
}

/** Finds the project in whose list a code session appears; chats have no project. */
async function projectOf(cwd: string, scope: SessionScope, projectStore: IpcServices['projectStore']) {
  if (scope === 'chat') return undefined;
  const projects = await projectStore.listProjects();
  return projects.find(({ folderPath }) => folderPath.trim() && path.resolve(folderPath.trim()) === path.resolve(cwd))
    ?.id;
}

async function adopt({ sessionStore, projectStore }: IpcServices, acpSessionId: string) {
  const known = await sessionStore.findByAcpSessionId(acpSessionId);
  if (known) return { sessionId: known.id, scope: known.scope };
  const found = await findHarnessSession(acpSessionId);
  if (!found) throw new Error('harness session not found');
  if (!found.cwd) throw new Error('cannot import: harness log has no session header (no cwd)');
  const session = sessionStore.create({
    acpSessionId,
    cwd: found.cwd,
    projectId: await projectOf(found.cwd, found.scope, projectStore),
    scope: found.scope,
    title: sessionDisplayTitle(found.title),
    environment: LOCAL_SESSION_ENVIRONMENT,
    isWorktree: false,
  });
  // Save the session now, because it may be renamed or receive a draft before its next prompt. If the disk is full, the
  // store keeps it in memory.
  await sessionStore.save(session);
  return { sessionId: session.id, scope: session.scope };
}
