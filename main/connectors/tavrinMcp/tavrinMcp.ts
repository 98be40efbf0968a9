// The application's own MCP server, which gives the agent tools for the application's data. Each session has its own
// token, which determines the tools that it can use.
import { randomBytes } from 'node:crypto';
import type { McpServer } from '@agentclientprotocol/sdk';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { bearerHeader, TAVRIN_MCP_SERVER_ID } from '@/shared/mcp/tavrinServer';
import type { Session } from '@/shared/types/session';
import { createLoopbackMcpServer } from './loopbackServer';
import { projectSessionToolCollection, type ProjectToolServices } from './projectTools';
import { scheduledTaskToolCollection, type ScheduledTaskToolServices } from './scheduledTaskTools';
import { mergeToolProviders, assertUniqueNames, type ToolProvider } from './toolProvider';

export interface TavrinMcpHandle {
  /** The MCP servers to pass to the agent when it opens the session's conversation: one or none. */
  mcpServersFor(session: Session): McpServer[];
  dropSession(sessionId: string): void;
  dispose(): Promise<void>;
}

interface TavrinMcpDeps extends Omit<ScheduledTaskToolServices, 'store' | 'sessionStore'> {
  stores: {
    scheduledTasks: ScheduledTaskToolServices['store'];
    projects: ProjectToolServices['projectStore'];
    sessions: ScheduledTaskToolServices['sessionStore'];
  };
}

interface SessionEntry {
  token: string;
  provider: ToolProvider;
}

/**
 * Returns immediately. The functions of the handle are replaced once the server is listening, so always call them
 * through the handle and never store them.
 */
export function wireTavrinMcp(deps: TavrinMcpDeps): TavrinMcpHandle {
  const handle = createPendingTavrinMcp();
  initTavrinMcp(deps).then(
    (ready) => Object.assign(handle, ready),
    (error: unknown) => createLogger('composition').warn(`Tavrin MCP server init failed: ${loggedMessage(error)}`),
  );
  return handle;
}

const createPendingTavrinMcp = (): TavrinMcpHandle => ({
  mcpServersFor: () => [],
  dropSession() {},
  async dispose() {},
});

export async function initTavrinMcp({ stores, ...services }: TavrinMcpDeps): Promise<TavrinMcpHandle> {
  const taskServices = { ...services, store: stores.scheduledTasks, sessionStore: stores.sessions };
  const collections = [
    { ...scheduledTaskToolCollection, ...scheduledTaskToolCollection.bind(taskServices) },
    { ...projectSessionToolCollection, ...projectSessionToolCollection.bind({ projectStore: stores.projects }) },
  ];
  assertUniqueNames(collections.flatMap(({ definitions }) => definitions));

  const bySession = new Map<string, SessionEntry>();
  const byToken = new Map<string, SessionEntry>();
  const server = createLoopbackMcpServer(TAVRIN_MCP_SERVER_ID, (token) => byToken.get(token)?.provider);
  const { url } = await server.start();

  const makeEntry = (session: Session): SessionEntry => {
    const providers = collections.filter(({ applies }) => applies(session)).map(({ provider }) => provider(session.id));
    const entry = { token: randomBytes(24).toString('hex'), provider: mergeToolProviders(...providers) };
    bySession.set(session.id, entry);
    byToken.set(entry.token, entry);
    return entry;
  };

  return {
    mcpServersFor(session) {
      // A run of a task could otherwise create further tasks without end.
      if (session.scheduledRun) return [];
      const { token } = bySession.get(session.id) ?? makeEntry(session);
      return [{ type: 'http', name: TAVRIN_MCP_SERVER_ID, url, headers: [bearerHeader(token)] }];
    },
    dropSession(sessionId) {
      const entry = bySession.get(sessionId);
      if (!entry) return;
      bySession.delete(sessionId);
      byToken.delete(entry.token);
    },
    async dispose() {
      bySession.clear();
      byToken.clear();
      await server.stop();
    },
  };
}
