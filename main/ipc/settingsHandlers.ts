// The desktop configuration, and the page's own display settings.
import { z } from 'zod';
import { setDebugLogging } from '@/main/core/logging';
import { updateConfigSchema } from '@/shared/types/config';
import { mergeSidebarUiState, parseUiStateValue, type SidebarUiState, UI_STATE_KEYS } from '@/shared/types/uiState';
import type { IpcServices } from './services';
import { type Handlers, on } from './registerHandler';

const setUiStateSchema = z.object({ key: z.enum(UI_STATE_KEYS), value: z.unknown() });

export function settingsHandlers({ configManager, notificationWelcome, uiStateStore }: IpcServices): Handlers {
  return {
    openConfig: () => configManager.openConfigInEditor(),
    getConfig: () => configManager.getFreshConfig(),
    updateConfig: on(updateConfigSchema, async ({ patch: { welcomeProbeShown: _ownedByMain, ...patch } }) => {
      const wasEnabled = configManager.getConfig().notifications.enabled;
      await configManager.updateConfig(patch);
      if (patch.debug !== undefined) setDebugLogging(patch.debug);
      if (!wasEnabled) notificationWelcome.fire();
    }),
    getUiState: () => uiStateStore.getState(),
    setUiState: on(setUiStateSchema, ({ key, value }) => {
      const parsed = parseUiStateValue(key, value);
      uiStateStore.setState(
        key,
        key === 'sidebar' ? mergeSidebarUiState(uiStateStore.getState().sidebar, parsed as SidebarUiState) : parsed,
      );
    }),
  };
}
