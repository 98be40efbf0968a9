// The search over past conversations, and taking up one that only the agent knows.
import path from 'node:path';
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import { KeyedQueue } from '@/main/core/keyedWriteQueue';
import type { ProjectStore } from '@/main/sessions/projectStore';
import { findHarnessSession, searchSessions, warmSearchCache } from '@/main/sessions/search/sessionSearch';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { LOCAL_SESSION_ENVIRONMENT, type SessionScope } from '@/shared/types/session';
import { sessionDisplayTitle } from '@/shared/utils/sessions';
import type { Channels } from '@/shell/contract';
import { registerHandler, validate } from './registerHandler';

/** The start of the application comes first. */
const WARM_UP_DELAY_MS = 3000;

const MAX_QUERY_CHARS = 200;
const searchSchema = z.object({
  query: z.string().trim().min(2),
  limit: z.int().min(1).max(50).default(15),
});
const adoptSchema = z.object({ harnessSessionId: z.string().trim().min(8).max(120) });

interface SessionSearchServices {
  channels: Channels;
  sessionStore: Pick<SessionStore, 'listMeta' | 'findByAcpSessionId' | 'create' | 'save'>;
  projectStore: Pick<ProjectStore, 'listProjects'>;
}

export function registerSessionSearchHandlers(services: SessionSearchServices): OperationName[] {
  const { channels, sessionStore } = services;
  const searches = new KeyedQueue();
  // Of two who ask for one conversation at the same time, the second gets the first one's session.
  const adoptions = new KeyedQueue();
  // A search that comes meanwhile waits for it, rather than reading the same logs beside it.
  setTimeout(() => void searches.enqueue('', warmSearchCache).catch(() => {}), WARM_UP_DELAY_MS).unref();
  return [
    registerHandler(channels, 'searchSessions', (payload) => {
      const { query, limit } = validate('searchSessions', searchSchema, payload);
      // The overlay shows this to whoever pasted a whole page.
      if (query.length > MAX_QUERY_CHARS) throw new Error(`Search for at most ${MAX_QUERY_CHARS} characters.`);
      const metas = sessionStore.listMeta();
      return searches.enqueue('', () => searchSessions(query, limit, { metas }));
    }),
    registerHandler(channels, 'adoptHarnessSession', (payload) => {
      const { harnessSessionId } = validate('adoptHarnessSession', adoptSchema, payload);
      return adoptions.enqueue(harnessSessionId, () => adopt(services, harnessSessionId));
    }),
  ];
}

/** A code session stands in its project's list; chats have no projects. */
async function projectOf(cwd: string, scope: SessionScope, projectStore: SessionSearchServices['projectStore']) {
  if (scope === 'chat') return undefined;
  const projects = await projectStore.listProjects();
  return projects.find(({ folderPath }) => folderPath.trim() && path.resolve(folderPath.trim()) === path.resolve(cwd))
    ?.id;
}

async function adopt({ sessionStore, projectStore }: SessionSearchServices, acpSessionId: string) {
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
  // It has a conversation already, and may get a name or a draft before its next prompt. On a full disk it can be read still.
  await sessionStore.save(session);
  return { sessionId: session.id, scope: session.scope };
}
