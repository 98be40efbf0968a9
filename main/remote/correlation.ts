// Names of sessions in their workspaces, and log entries that identify a session on both sides.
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

/** Logs a step in a remote session's lifecycle. Never pass tokens, addresses or text from the conversation. */
export function logLifecycle(
  logger: Logger,
  correlation: Partial<RemoteCorrelation>,
  event: string,
  properties: Record<string, unknown> = {},
): void {
  logger.info({ ...correlation, event, ...properties }, `remote lifecycle: ${event}`);
}
