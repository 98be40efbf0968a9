// Signing in and out, and whether the user has completed the first run. The agent does the work; these handlers inform
// the page.
import fs from 'node:fs/promises';
import { z } from 'zod';
import { setCrashContext } from '@/main/core/diagnostics/crashReports';
import { createLogger } from '@/main/core/logging';
import type { Organization } from '@/shared/types/account';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const log = createLogger('auth');

const id = z.string().min(1);
const authenticateSchema = z.object({ methodId: id.optional() });
const ssoBeginSchema = z.object({ region: id.optional() });
const ssoRequestSchema = z.object({ requestId: id });
const ssoSelectOrgSchema = z.object({ requestId: id, orgId: id });

export function authHandlers({ emit, acpHandler, account, host }: IpcServices): Handlers {
  /** Incremented by each sign-in and sign-out, so that the result of a slow lookup isn't used for a later identity. */
  let loginGeneration = 0;

  /** Never fails. */
  async function recordLoginOrganization(known?: Organization): Promise<void> {
    const generation = ++loginGeneration;
    const organization =
      known ??
      (await account.getCurrentOrganization().catch((error: unknown) => {
        log.warn('organization lookup after login failed', error);
      }));
    if (generation !== loginGeneration) return;
    if (organization)
      log.info({ organizationId: organization.id, organizationName: organization.name }, 'login succeeded');
    else log.info('login succeeded: organization unavailable');
    setCrashContext('organization', organization ? { organizationId: organization.id } : null);
  }

  function signedIn(organization?: Organization): void {
    void recordLoginOrganization(organization);
    emit({ type: 'authStatusChanged', status: 'authenticated' });
  }

  return {
    getAuthStatus: () => acpHandler.signIn.getAuthStatus(),
    authenticate: on(authenticateSchema, async ({ methodId }) => {
      await acpHandler.signIn.authenticate(methodId);
      signedIn();
    }),
    cancelAuthenticate: () => acpHandler.signIn.cancelAuthenticate(),
    logout: async () => {
      await acpHandler.signIn.logout();
      loginGeneration += 1;
      setCrashContext('organization', null);
      emit({ type: 'authStatusChanged', status: 'unauthenticated' });
    },
    ssoBegin: on(ssoBeginSchema, ({ region }) => acpHandler.signIn.ssoBegin(region)),
    ssoAwait: on(ssoRequestSchema, async ({ requestId }) => {
      const result = await acpHandler.signIn.ssoAwait(requestId);
      if (result.status === 'authenticated') signedIn(result.org);
      return result;
    }),
    ssoSelectOrg: on(ssoSelectOrgSchema, async ({ requestId, orgId }) => {
      const result = await acpHandler.signIn.ssoSelectOrg(requestId, orgId);
      signedIn(result.org);
      return result;
    }),
    ssoCancel: on(ssoRequestSchema, ({ requestId }) => acpHandler.signIn.ssoCancel(requestId)),
    getOnboardingFlag: async () => ({ seenAt: await readOnboardingFlag(host.paths.cliConfigFile()) }),
    setOnboardingFlag: () => acpHandler.setOnboardingFlag(new Date().toISOString()),
  };
}

const onboardedSchema = z.object({ onboarding: z.object({ tavrinOnboardingSeenAt: z.string().min(1) }) });

/** Reads the agent's own file, so that the first screen doesn't have to wait for the agent to start. */
async function readOnboardingFlag(file: string): Promise<string | null> {
  try {
    return onboardedSchema.parse(JSON.parse(await fs.readFile(file, 'utf8'))).onboarding.tavrinOnboardingSeenAt;
  } catch {
    // A missing or damaged file counts as "not seen yet".
    return null;
  }
}
