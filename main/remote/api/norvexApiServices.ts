// Creates the objects that all users of the Norvex web API share: the credential sources, the client and the account.
import { setCrashContext, setCrashUser } from '@/main/core/diagnostics/crashReports';
import { crashReportDsn } from '@/main/core/diagnostics/telemetrySettings';
import type { SsoCredential } from '@/shared/acp/results';
import type { PathTable } from '@/shared/constants/paths';
import { AccountClient } from './accountClient';
import { AccountService } from './accountService';
import {
  cliConfigCredentialSource,
  constantCredentialSource,
  CREDENTIAL_SOURCE_ENV,
  firstCredentialSource,
  ssoCredentialSource,
} from './credentialSources';
import { simulatedNorvexApi } from '../simulation/install';
import { NorvexApiClient } from './norvexApiClient';
import { PerCredentialCache } from './perCredentialCache';

export function createNorvexApiServices(
  host: { paths: Pick<PathTable, 'cliConfigFile'> },
  loadSsoCredential: () => Promise<SsoCredential>,
) {
  const envKey = process.env.VEXEL_API_KEY?.trim();
  const credentials = firstCredentialSource([
    ...(envKey ? [constantCredentialSource(envKey, CREDENTIAL_SOURCE_ENV)] : []),
    cliConfigCredentialSource(host.paths.cliConfigFile()),
    ssoCredentialSource(loadSsoCredential),
  ]);
  const norvexApiClient = new NorvexApiClient({ credentials, transport: simulatedNorvexApi() });
  const account = new AccountService({
    profileCache: new PerCredentialCache(credentials),
    orgCache: new PerCredentialCache(credentials),
    client: new AccountClient(norvexApiClient, credentials),
    onProfileResolved: setCrashUser,
  });
  return { credentials, norvexApiClient, account };
}

/** Called after signing in or out, so that later crash reports don't name the previous account. */
export function renewReportedAccount(account: AccountService): void {
  setCrashUser(null);
  setCrashContext('organization', null);
  account.forgetProfile();
  if (crashReportDsn()) void account.getProfile();
}
