// Creates the services for the connectors of the user's organization.
import type { Emit } from '@/bridge/events';
import { restartHarness } from '@/main/connectors/harnessReload';
import type { HarnessMcpConfigService } from '@/main/connectors/mcpConfig/configService';
import { createOrgConnectorSurface } from '@/main/connectors/organization/connectorSurface';
import { evictGatewayMetadataCache } from '@/main/connectors/organization/gatewayCache';
import { createGatewayEntryManager } from '@/main/connectors/organization/gatewayEntry';
import { OrgConnectorFlowService } from '@/main/connectors/organization/orgConnectorFlows';
import { OrgConnectorsService } from '@/main/connectors/organization/orgConnectorsService';
import { OrgGatewayClient } from '@/main/connectors/organization/orgGatewayClient';
import { createLogger } from '@/main/core/logging';
import type { PlatformHost } from '@/main/core/platformHost';
import { registerOrgConnectorCallbackSink } from '@/main/core/schemes/callbackUrls';
import type { AccountService } from '@/main/remote/api/accountService';
import type { NorvexApiClient } from '@/main/remote/api/norvexApiClient';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import { IS_PACKAGED } from '@/shared/constants/build';
import { APP_SCHEME } from '@/shared/constants/schemes';
import type { CredentialSource } from '@/shared/types/account';
import type { AppLifecycle } from '@/shell/contract';

const log = createLogger('orgConnectors');

export interface OrgConnectorParts {
  app: Pick<AppLifecycle, 'isSchemeHandler'>;
  host: PlatformHost;
  emit: Emit;
  acpHandler: AcpHandler;
  harnessMcpConfigService: HarnessMcpConfigService;
  norvexApiClient: NorvexApiClient;
  account: AccountService;
  credentials: CredentialSource;
}

export function wireOrgConnectors(parts: OrgConnectorParts) {
  const { app, host, account } = parts;
  const shared = {
    client: new OrgGatewayClient({ norvexApi: parts.norvexApiClient }),
    gatewayEntry: createGatewayEntryManager({ ...parts, config: parts.harnessMcpConfigService }),
    connectorSurface: createOrgConnectorSurface(async () => {
      await evictGatewayMetadataCache(host.paths.harnessMetadataCacheFile());
      const outcome = await restartHarness(parts);
      if (outcome === 'busy') log.info('harness reload deferred: a session turn is in flight');
    }),
    resolveOrganization: () => account.findCurrentOrganization(),
  };
  const orgConnectorFlows = new OrgConnectorFlowService({
    ...shared,
    openExternal: host.editor.openExternal,
    callbackRouteAvailable: async () => countsAsPackaged() && app.isSchemeHandler(APP_SCHEME),
  });
  const orgConnectors = new OrgConnectorsService({
    ...shared,
    flowInFlight: () => orgConnectorFlows.hasFlowInFlight(),
    notifyError: host.notify.error,
  });
  registerOrgConnectorCallbackSink((url) => orgConnectorFlows.handleCallbackUrl(url));
  return { orgConnectors, orgConnectorFlows };
}

/** Only an installed application receives callback addresses. Tests set the variable to simulate an installation. */
const countsAsPackaged = (): boolean => IS_PACKAGED || process.env.VEXEL_TEST_CALLBACK_ROUTE === '1';
