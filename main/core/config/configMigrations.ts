// Migrates a configuration file from an older version, once at startup, before the file is first read.
import fs from 'node:fs';
import { AUTO_MODEL_REF, DEEPSEEK_MODEL_REF, MULTI_MODEL_ID } from '@/shared/constants/models';
import { CONFIG_SCHEMA_VERSION } from '@/shared/types/config';
import { isRecord } from '@/shared/utils/unknownValues';
import { atomicWriteFileSync } from '../atomicWrite';
import { parseJson } from './parseConfig';

type Fields = Record<string, unknown>;

const recordOrEmpty = (value: unknown): Fields => (isRecord(value) ? value : {});

/** Preferences that used to be directly under `preferences`, and the groups that they belong to now. */
export const FLAT_DEFAULT_KEYS = ['defaultModel', 'defaultPermissionMode', 'defaultDeliveryMode', 'defaultCodeMode'];
export const CHAT_KEYS = ['defaultModel', 'defaultPermissionMode'];
export const CODE_ONLY_KEYS = ['defaultCodeMode'];

function migrate1To2(config: Fields): void {
  const preferences = recordOrEmpty(config.preferences);
  const withValue = (keys: string[]) =>
    Object.fromEntries(keys.filter((key) => preferences[key] != null).map((key) => [key, preferences[key]]));
  config.preferences = {
    ...Object.fromEntries(Object.entries(preferences).filter(([key]) => !FLAT_DEFAULT_KEYS.includes(key))),
    chat: { ...recordOrEmpty(preferences.chat), ...withValue(CHAT_KEYS) },
    code: { ...recordOrEmpty(preferences.code), ...withValue([...CHAT_KEYS, ...CODE_ONLY_KEYS]) },
  };
}

function migrate2To3(config: Fields): void {
  const code = recordOrEmpty(config.preferences).code;
  if (isRecord(code)) delete code.defaultDeliveryMode;
}

function migrate3To4(config: Fields): void {
  const preferences = recordOrEmpty(config.preferences);
  preferences.code = { ...recordOrEmpty(preferences.code), defaultModel: AUTO_MODEL_REF };
  config.preferences = preferences;
}

function migrate4To5(config: Fields): void {
  if (!isRecord(config.updates)) config.updates = { channel: 'latest', autoDownload: true };
  else if (!('channel' in config.updates)) config.updates.channel = 'latest';
}

function migrate5To6(config: Fields): void {
  const preferences = recordOrEmpty(config.preferences);
  for (const group of [preferences.chat, preferences.code]) {
    if (isRecord(group) && group.defaultModel === MULTI_MODEL_ID) group.defaultModel = DEEPSEEK_MODEL_REF;
  }
}

/** Entry n changes a record of version n + 1 into one of version n + 2, in place. */
export const MIGRATIONS = [migrate1To2, migrate2To3, migrate3To4, migrate4To5, migrate5To6];

/** Leaves the file unchanged on errors. Loading reports read errors, and the next startup retries failed writes. */
export function migrateConfigSync(configPath: string): void {
  let config: unknown;
  try {
    config = parseJson(fs.readFileSync(configPath, 'utf8'));
  } catch {
    return;
  }
  if (!isRecord(config)) return;
  const stored = typeof config.configVersion === 'number' ? config.configVersion : 1;
  if (stored >= CONFIG_SCHEMA_VERSION) return;
  for (let version = stored; version < CONFIG_SCHEMA_VERSION; version += 1) {
    const migrate = MIGRATIONS[version - 1];
    if (!migrate) break;
    migrate(config);
  }
  config.configVersion = CONFIG_SCHEMA_VERSION;
  try {
    atomicWriteFileSync(configPath, JSON.stringify(config, null, 2), `.${process.pid}.migrating.tmp`);
  } catch {
    // The application can use the old file too, and tries again at the next startup.
  }
}
