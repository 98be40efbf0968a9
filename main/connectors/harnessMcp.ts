// Creates the service for the agent's MCP configuration at startup, and keeps the page's view of it up to date.
import os from 'node:os';
import path from 'node:path';
import type { Emit } from '@/bridge/events';
import type { PlatformHost } from '@/main/core/platformHost';
import { resolveHarnessMcpConfigPath } from '@/shared/constants/paths';
import type { AppWindow } from '@/shell/contract';
import { createHarnessMcpConfigService, type HarnessMcpConfigService } from './mcpConfig/configService';

export function initHarnessMcp({ paths, editor }: PlatformHost): HarnessMcpConfigService {
  return createHarnessMcpConfigService({
    filePath: path.resolve(resolveHarnessMcpConfigPath(os.homedir(), process.env)),
    connectorsFilePath: paths.legacyConnectorsFile(),
    revealPath: editor.showItemInFolder,
  });
}

/**
 * Reads the file again whenever the window gets the focus. Users who edit the file elsewhere return to the window
 * afterwards, so no file watcher is needed.
 */
export function registerHarnessMcpFocusListener(
  window: Pick<AppWindow, 'on'>,
  service: HarnessMcpConfigService,
  emit: Emit,
): void {
  window.on('focus', () => {
    service
      .getConfig()
      .then((view) => emit({ type: 'harnessMcpConfigChanged', view }))
      // Ignore errors here. The page keeps its current view, and receives the error with its next request.
      .catch(() => {});
  });
}
