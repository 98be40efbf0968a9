// Asks the agent in advance which commands and models it offers in a session's folder, so that they are available
// before the first message.
import { folderExists } from '@/main/core/responsiveFolder';
import { unansweredLevel } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { SessionContext, SessionCwdResolver } from './sessionCwd';

const log = createLogger('commandDiscoveryPrewarm');

interface DiscoveryCwdDeps {
  sessionCwdResolver: Pick<SessionCwdResolver, 'predictCwd'>;
}

/**
 * The returned function finds the folder to ask the agent about, or null if it doesn't exist yet. If the session will
 * get a worktree, that is the project's own folder.
 */
export function makeResolveDiscoveryCwd({ sessionCwdResolver }: DiscoveryCwdDeps) {
  return async (context: SessionContext): Promise<string | null> => {
    const cwd = await sessionCwdResolver.predictCwd(context);
    if (await folderExists(cwd)) return cwd;
    if (!context.cwd) {
      log.info({ cwd }, 'predicted discovery cwd does not exist — skipping');
      return null;
    }
    const withoutStored = await sessionCwdResolver.predictCwd({ ...context, cwd: undefined });
    return (await folderExists(withoutStored)) ? withoutStored : null;
  };
}

export interface CommandDiscoveryDeps extends DiscoveryCwdDeps {
  acpHandler: Pick<AcpHandler, 'ensureDiscoverySession'>;
}

/**
 * The returned function resolves to the folder without waiting for the agent's answer, and never fails. Without a
 * context, it asks about the latest one again.
 */
export function makeCommandDiscoveryPrewarm({ acpHandler, ...deps }: CommandDiscoveryDeps) {
  const resolveDiscoveryCwd = makeResolveDiscoveryCwd(deps);
  let latest: SessionContext | undefined;
  return async (context = latest): Promise<string | null> => {
    latest = context;
    let cwd: string | null;
    try {
      cwd = context ? await resolveDiscoveryCwd(context) : null;
    } catch (error) {
      log.warn('command discovery cwd prediction failed', error);
      return null;
    }
    if (cwd !== null) {
      acpHandler
        .ensureDiscoverySession(cwd)
        .catch((error: unknown) => log[unansweredLevel(error)]({ cwd }, 'command discovery prewarm failed', error));
    }
    return cwd;
  };
}
