// How a session is called in its workspace, and the log lines that let one follow it there and back.
import { createLogger, type Logger } from '@/main/core/logging';

const log = createLogger('remoteWorkspaces');

const NAME_PREFIX = 'tavrin-';

export const remoteSessionName = (sessionId: string): string => `${NAME_PREFIX}${sessionId}`;

export function appSessionIdOfName(name: string): string {
  if (name.startsWith(NAME_PREFIX)) return name.slice(NAME_PREFIX.length);
  log.debug(`remote session name '${name}' lacks the ${NAME_PREFIX} prefix`);
  return name;
}

export interface RemoteCorrelation {
  sessionId: string;
  remoteSessionName: string;
  workspaceId: string;
}

export const remoteCorrelation = (sessionId: string, workspaceId: string): RemoteCorrelation => ({
  sessionId,
  remoteSessionName: remoteSessionName(sessionId),
  workspaceId,
});

/** One step in the life of a remote session. Never with a token, an address or a text of the conversation. */
export function logLifecycle(
  logger: Logger,
  correlation: Partial<RemoteCorrelation>,
  event: string,
  properties: Record<string, unknown> = {},
): void {
  logger.info({ ...correlation, event, ...properties }, `remote lifecycle: ${event}`);
}
