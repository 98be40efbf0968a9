// Reads the text of the configuration file and fills in all defaults. Users edit the file by hand, and old versions
// used other formats, so fields of the wrong type count as missing.
import {
  isUpdateChannel,
  resolveNotificationSettings,
  resolveUpdateSettings,
  UPDATE_CHANNELS,
} from '@/shared/constants/preferences';
import {
  cloneDefaultConfig,
  type ConfigPreferences,
  configPreferencesSchema,
  type DesktopConfig,
} from '@/shared/types/config';
import { isRecord } from '@/shared/utils/unknownValues';
import { createLogger } from '../logging';

const log = createLogger('config');

/** Editors on Windows may start the file with a byte order mark, which `trimStart` removes. */
export const parseJson = (text: string): unknown => JSON.parse(text.trimStart());

/** Throws if the text is neither a JSON object nor a list. A list counts as an empty object. */
export function parseConfig(text: string): DesktopConfig {
  const parsed = parseJson(text);
  if (typeof parsed !== 'object' || parsed === null) throw new Error('The file must contain a single JSON object.');
  const stored = parsed as Record<string, unknown>;
  const updates = isRecord(stored.updates) ? stored.updates : {};
  warnOnUnknownChannel(updates);
  return {
    vexel: harnessSettings(stored),
    debug: stored.debug === true,
    ...(typeof stored.configVersion === 'number' && { configVersion: stored.configVersion }),
    notifications: resolveNotificationSettings({
      notifications: isRecord(stored.notifications) ? stored.notifications : {},
    }),
    updates: resolveUpdateSettings({ updates }),
    preferences: usablePreferences(stored.preferences),
    welcomeProbeShown: stored.welcomeProbeShown === true,
  };
}

function harnessSettings(stored: Record<string, unknown>): DesktopConfig['vexel'] {
  const { executablePath, env } = isRecord(stored.vexel) ? stored.vexel : {};
  const settings: DesktopConfig['vexel'] = {
    executablePath: typeof executablePath === 'string' ? executablePath : cloneDefaultConfig().vexel.executablePath,
    ...(isRecord(env) && { env: env as Record<string, string> }),
  };
  // The first versions stored the agent program in a list of agent servers.
  const servers: unknown[] = Array.isArray(stored.agentServers) ? stored.agentServers : [];
  const server = servers
    .filter(isRecord)
    .find((entry) => typeof entry.command === 'string' && entry.command.includes('vexel'));
  if (!server) return settings;
  if (!settings.env && isRecord(server.env) && Object.values(server.env).every((value) => typeof value === 'string')) {
    settings.env = server.env as Record<string, string>;
  }
  if (!settings.executablePath) settings.executablePath = server.command as string;
  return settings;
}

function warnOnUnknownChannel(updates: Record<string, unknown>): void {
  if (!('channel' in updates) || isUpdateChannel(updates.channel)) return;
  const valid = UPDATE_CHANNELS.join(', ');
  log.warn(`Unknown updates.channel "${String(updates.channel)}" — using "latest" (valid: ${valid})`);
}

/** The page sends the whole record back with each save, so a single invalid field would make every save fail. */
function usablePreferences(stored: unknown): ConfigPreferences {
  if (!isRecord(stored)) return {};
  for (;;) {
    const parsed = configPreferencesSchema.safeParse(stored);
    if (parsed.success) return parsed.data;
    const [group = '', field = ''] = parsed.error.issues[0]?.path.map(String) ?? [];
    log.warn(`preferences.${field ? `${group}.${field}` : group} is not usable — ignored`);
    const fields = stored[group];
    if (isRecord(fields) && field in fields) delete fields[field];
    else delete stored[group];
  }
}

/**
 * Returns the preferences to store. The file may contain values that only a newer version knows, which are kept unless
 * the change replaces them. `usable` is what this version could read from the text.
 */
export function keepUnusable(next: ConfigPreferences, usable: ConfigPreferences, text: string): ConfigPreferences {
  const stored = parseJson(text);
  return isRecord(stored) && isRecord(stored.preferences) ? addMissing(next, usable, stored.preferences) : next;
}

type Fields = Record<string, unknown>;

function addMissing(next: Fields, usable: Fields, stored: Fields): Fields {
  const result = { ...next };
  for (const [name, value] of Object.entries(stored)) {
    const [inNext, inUsable] = [next[name], usable[name]];
    if (inUsable === undefined) result[name] ??= value;
    else if (isRecord(inNext) && isRecord(inUsable) && isRecord(value))
      result[name] = addMissing(inNext, inUsable, value);
  }
  return result;
}
