// The desktop configuration: the user's settings as the main process provides them, and the patches that change them.
import { z } from 'zod';
import {
  COMPOSER_GESTURE_VALUES,
  DEFAULT_NOTIFICATION_SETTINGS,
  DEFAULT_UPDATE_SETTINGS,
  DIFF_VIEWS,
  type NotificationSettings,
  remoteWorkspaceBindingSchema,
  UPDATE_CHANNELS,
  type UpdateSettings,
} from '@/shared/constants/preferences';
import { APP_MODES, CODE_MODES, permissionModeSchema } from '@/shared/types/session';

export const CONFIG_SCHEMA_VERSION = 6;

/** Unknown fields are kept, but aren't part of the type, so that the compiler reports misspelt ones. */
const group = <Shape extends z.ZodRawShape>(shape: Shape): z.ZodObject<Shape> => z.looseObject(shape);

/** Every field may be missing; code that reads it knows the default. */
export const configPreferencesSchema = group({
  remoteWorkspace: remoteWorkspaceBindingSchema.nullable().optional(),
  general: group({
    defaultMode: z.enum(APP_MODES).optional(),
    composerGesture: z.enum(COMPOSER_GESTURE_VALUES).optional(),
  }).optional(),
  chat: group({
    defaultModel: z.string().optional(),
    defaultPermissionMode: permissionModeSchema.optional(),
    /** A missing value means on. Unlike an explicit `true`, it never turns memory on where it is off by default. */
    defaultAutoMemory: z.boolean().optional(),
  }).optional(),
  code: group({
    defaultModel: z.string().optional(),
    defaultPermissionMode: permissionModeSchema.optional(),
    defaultCodeMode: z.enum(CODE_MODES).optional(),
    defaultDiffView: z.enum(DIFF_VIEWS).optional(),
  }).optional(),
  analytics: group({ deviceId: z.string().optional() }).optional(),
});
export type ConfigPreferences = z.infer<typeof configPreferencesSchema>;

/** How the agent is started. */
export interface HarnessLaunchSettings {
  /** A command name or a path. Only unpackaged builds use it. */
  executablePath: string;
  env?: Record<string, string>;
}

export interface DesktopConfig {
  vexel: HarnessLaunchSettings;
  debug: boolean;
  /** Missing if the file could not be migrated. */
  configVersion?: number;
  notifications: NotificationSettings;
  updates: UpdateSettings;
  preferences: ConfigPreferences;
  welcomeProbeShown: boolean;
}

/** A change to the configuration. `vexel` is merged field by field; every other field replaces the stored one completely. */
export type DesktopConfigPatch = Partial<Omit<DesktopConfig, 'vexel' | 'configVersion'>> & {
  vexel?: Partial<HarnessLaunchSettings>;
};

/** What the page can change. The agent's executable is not included, because users set it in the file. */
export const updateConfigSchema = z.object({
  patch: z.looseObject({
    vexel: z.object({ env: z.record(z.string(), z.string()).optional() }).optional(),
    debug: z.boolean().optional(),
    updates: z.object({ autoDownload: z.boolean(), channel: z.enum(UPDATE_CHANNELS) }).optional(),
    preferences: configPreferencesSchema.optional(),
  }),
});

/** The default configuration, as a new copy for each call. */
export function cloneDefaultConfig(): DesktopConfig {
  return {
    vexel: { executablePath: 'vexel' },
    debug: false,
    configVersion: CONFIG_SCHEMA_VERSION,
    notifications: { ...DEFAULT_NOTIFICATION_SETTINGS },
    updates: { ...DEFAULT_UPDATE_SETTINGS },
    preferences: {},
    welcomeProbeShown: false,
  };
}

export const defaultConfig: Readonly<DesktopConfig> = cloneDefaultConfig();
