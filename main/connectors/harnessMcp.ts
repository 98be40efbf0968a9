// Sets the harness's MCP file up at the start, and keeps the page's view of it current.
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

/** Whoever edits the file elsewhere comes back to the window afterwards, so the file needs no watch. */
export function registerHarnessMcpFocusListener(
  window: Pick<AppWindow, 'on'>,
  service: HarnessMcpConfigService,
  emit: Emit,
): void {
  window.on('focus', () => {
    service
      .getConfig()
      .then((view) => emit({ type: 'harnessMcpConfigChanged', view }))
      // The page keeps the view that it has, and is told of the trouble when it asks itself.
      .catch(() => {});
  });
}
