// Registers every handler family, once, before the page is loaded.
import { registerSettingsHandlers, registerUiStateHandlers } from './settingsHandlers';
import type { IpcServices } from './services';
import { registerSystemHandlers } from './systemHandlers';

const FAMILIES: ((services: IpcServices) => string[])[] = [
  registerSystemHandlers,
  registerSettingsHandlers,
  registerUiStateHandlers,
];

/** Answers the names of all channels. Two families that claim one name end the start. */
export function registerIpcHandlers(services: IpcServices, families = FAMILIES): string[] {
  const channels = families.flatMap((register) => register(services));
  const seen = new Set<string>();
  for (const channel of channels) {
    if (seen.has(channel)) {
      throw new Error(
        `Duplicate IPC channel registered: "${channel}". Each channel name must be unique across all handler groups.`,
      );
    }
    seen.add(channel);
  }
  return channels;
}
