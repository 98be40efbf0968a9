// The desktop configuration, and the page's own display settings.
import { z } from 'zod';
import { setDebugLogging } from '@/main/core/logging';
import { updateConfigSchema } from '@/shared/types/config';
import { mergeSidebarUiState, parseUiStateValue, type SidebarUiState, UI_STATE_KEYS } from '@/shared/types/uiState';
import type { IpcServices } from './services';
import { registerHandler, registerPlainHandler, validate } from './registerHandler';

const setUiStateSchema = z.object({ key: z.enum(UI_STATE_KEYS), value: z.unknown() });

export function registerSettingsHandlers({ channels, configManager, notificationWelcome }: IpcServices): string[] {
  return [
    registerPlainHandler(channels, 'openConfig', () => configManager.openConfigInEditor()),
    registerPlainHandler(channels, 'getConfig', () => configManager.getFreshConfig()),
    registerHandler(channels, 'updateConfig', async (payload) => {
      const { welcomeProbeShown: _ownedByMain, ...patch } = validate('updateConfig', updateConfigSchema, payload).patch;
      const wasEnabled = configManager.getConfig().notifications.enabled;
      await configManager.updateConfig(patch);
      if (patch.debug !== undefined) setDebugLogging(patch.debug);
      if (!wasEnabled) notificationWelcome.fire();
    }),
  ];
}

export function registerUiStateHandlers({ channels, uiStateStore }: IpcServices): string[] {
  return [
    registerPlainHandler(channels, 'getUiState', () => uiStateStore.getState()),
    registerHandler(channels, 'setUiState', (payload) => {
      const { key, value } = validate('setUiState', setUiStateSchema, payload);
      const parsed = parseUiStateValue(key, value);
      uiStateStore.setState(
        key,
        key === 'sidebar' ? mergeSidebarUiState(uiStateStore.getState().sidebar, parsed as SidebarUiState) : parsed,
      );
    }),
  ];
}
