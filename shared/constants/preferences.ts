// Possible values of the user's preferences, and their defaults.
import { z } from 'zod';

export const DIFF_VIEWS = ['split', 'inline'] as const;
export type DiffView = (typeof DIFF_VIEWS)[number];
export const DEFAULT_DIFF_VIEW: DiffView = 'split';

/** What Enter does in the composer while the agent is working. */
export const COMPOSER_GESTURE_VALUES = ['queue-on-enter', 'steer-on-enter'] as const;
export type ComposerGesture = (typeof COMPOSER_GESTURE_VALUES)[number];
export const DEFAULT_COMPOSER_GESTURE: ComposerGesture = 'queue-on-enter';

export type ComposerAction = 'queue' | 'steer';
export interface ComposerGestureBinding {
  /** The action of Enter. */
  primaryAction: ComposerAction;
  /** The action of Enter with the modifier key. */
  secondaryAction: ComposerAction;
  /** "mod" is the platform's command key. */
  modifierKey: 'mod';
}
export const COMPOSER_GESTURE_BINDINGS: Readonly<Record<ComposerGesture, ComposerGestureBinding>> = {
  'queue-on-enter': { primaryAction: 'queue', secondaryAction: 'steer', modifierKey: 'mod' },
  'steer-on-enter': { primaryAction: 'steer', secondaryAction: 'queue', modifierKey: 'mod' },
};

export const UPDATE_CHANNELS = ['latest', 'canary'] as const;
export type UpdateChannel = (typeof UPDATE_CHANNELS)[number];
export const isUpdateChannel = (value: unknown): value is UpdateChannel =>
  (UPDATE_CHANNELS as readonly unknown[]).includes(value);

export interface UpdateSettings {
  autoDownload: boolean;
  channel: UpdateChannel;
}
export const DEFAULT_UPDATE_SETTINGS: Readonly<UpdateSettings> = { autoDownload: true, channel: 'latest' };

export interface NotificationSettings {
  enabled: boolean;
  onTurnComplete: boolean;
  onApprovalNeeded: boolean;
  onInputNeeded: boolean;
  onError: boolean;
  onlyWhenBackground: boolean;
}
export const DEFAULT_NOTIFICATION_SETTINGS: Readonly<NotificationSettings> = {
  enabled: true,
  onTurnComplete: true,
  onApprovalNeeded: true,
  onInputNeeded: true,
  onError: true,
  onlyWhenBackground: true,
};

/** The remote workspace selected in the settings. */
export const remoteWorkspaceBindingSchema = z.object({ workspaceId: z.string().trim().min(1) });

/** The fields of the desktop configuration that are used here. The types are loose, because users edit the file. */
interface StoredSettings {
  updates?: { autoDownload?: boolean; channel?: string };
  notifications?: Partial<NotificationSettings>;
}

export function resolveUpdateSettings(config?: StoredSettings | null): UpdateSettings {
  const { channel, ...updates } = { ...DEFAULT_UPDATE_SETTINGS, ...config?.updates };
  return { ...updates, channel: isUpdateChannel(channel) ? channel : DEFAULT_UPDATE_SETTINGS.channel };
}

export const resolveNotificationSettings = (config?: StoredSettings | null): NotificationSettings => ({
  ...DEFAULT_NOTIFICATION_SETTINGS,
  ...config?.notifications,
});
