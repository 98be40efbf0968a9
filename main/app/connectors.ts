// Creates the services that sign the user in to connectors, and the cleanup of connectors in the agent's files.
import type { Emit } from '@/bridge/events';
import { refreshConnectorsOnStartup } from '@/main/connectors/connectorStartup';
import { restartHarness } from '@/main/connectors/harnessReload';
import type { HarnessMcpConfigService } from '@/main/connectors/mcpConfig/configService';
import { ConnectorAuthService } from '@/main/connectors/signIn/connectorAuthService';
import { ConnectorForgetService } from '@/main/connectors/signIn/connectorForgetService';
import type { PlatformHost } from '@/main/core/platformHost';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';

interface ConnectorDeps {
  host: PlatformHost;
  emit: Emit;
  acpHandler: AcpHandler;
  harnessMcpConfigService: HarnessMcpConfigService;
}

export function wireConnectors({ host, emit, acpHandler, harnessMcpConfigService }: ConnectorDeps) {
  return {
    connectorAuth: new ConnectorAuthService(emit),
    connectorForget: new ConnectorForgetService(emit),
    refreshConnectors: () =>
      refreshConnectorsOnStartup({
        emit,
        config: harnessMcpConfigService,
        reloadHarness: () => restartHarness({ acpHandler, emit }),
        skillsDir: host.paths.harnessSkillsDir(),
      }),
  };
}
