// The settings that the Save button writes. Settings that the user didn't change keep the value that is stored at that
// moment.
import type { DesktopConfig, DesktopConfigPatch } from '@/shared/types/config';
import {
  resolveChatDefaults,
  resolveCodeDefaults,
  resolveComposerGesture,
  resolveDefaultMode,
  type RemoteWorkspaceBinding,
  resolveRemoteWorkspacePreference,
} from '@/ui/foundation/configDefaults';

/** The place in the stored preferences, and the function that reads the value or its default. */
type Preference = [section: 'general' | 'chat' | 'code', field: string, read: (config?: DesktopConfig) => unknown];

const PREFERENCES = {
  defaultMode: ['general', 'defaultMode', resolveDefaultMode],
  composerGesture: ['general', 'composerGesture', resolveComposerGesture],
  chatModel: ['chat', 'defaultModel', (config) => resolveChatDefaults(config).model],
  chatPermissionMode: ['chat', 'defaultPermissionMode', (config) => resolveChatDefaults(config).permissionMode],
  chatAutoMemoryEnabled: ['chat', 'defaultAutoMemory', (config) => resolveChatDefaults(config).autoMemory],
  codeModel: ['code', 'defaultModel', (config) => resolveCodeDefaults(config).model],
  codePermissionMode: ['code', 'defaultPermissionMode', (config) => resolveCodeDefaults(config).permissionMode],
  codeMode: ['code', 'defaultCodeMode', (config) => resolveCodeDefaults(config).codeMode],
  codeDiffView: ['code', 'defaultDiffView', (config) => resolveCodeDefaults(config).diffView],
} satisfies Record<string, Preference>;

type Preferences = { [Key in keyof typeof PREFERENCES]: ReturnType<(typeof PREFERENCES)[Key][2]> };

export interface SettingsSnapshot extends Preferences {
  debug: boolean;
  remoteWorkspace: RemoteWorkspaceBinding | null;
}

const remoteWorkspaceBindingsEqual = (one: RemoteWorkspaceBinding | null, other: RemoteWorkspaceBinding | null) =>
  one?.workspaceId === other?.workspaceId;

/** Returns the defaults if there is no configuration. */
export const buildSnapshot = (config?: DesktopConfig): SettingsSnapshot => ({
  debug: config?.debug ?? false,
  remoteWorkspace: resolveRemoteWorkspacePreference(config),
  ...(Object.fromEntries(Object.entries(PREFERENCES).map(([key, [, , read]]) => [key, read(config)])) as Preferences),
});

/** Returns the settings of `edited` that differ from `initial`. */
export function editsOf(initial: SettingsSnapshot, edited: SettingsSnapshot): Partial<SettingsSnapshot> {
  const isEdited = (key: keyof SettingsSnapshot) =>
    key === 'remoteWorkspace' ? !remoteWorkspaceBindingsEqual(initial[key], edited[key]) : initial[key] !== edited[key];
  return Object.fromEntries(Object.entries(edited).filter(([key]) => isEdited(key as keyof SettingsSnapshot)));
}

export const snapshotsEqual = (one: SettingsSnapshot, other: SettingsSnapshot): boolean =>
  Object.keys(editsOf(one, other)).length === 0;

export interface SettingsSaveSource {
  /** The configuration that is stored when the user saves. */
  fresh: DesktopConfig;
  /** The form's values before the user's edits. */
  initial: SettingsSnapshot;
  /** The form's current values. */
  fields: SettingsSnapshot;
}

export const resolveSaveSnapshot = ({ fresh, initial, fields }: SettingsSaveSource): SettingsSnapshot => ({
  ...buildSnapshot(fresh),
  ...editsOf(initial, fields),
});

/**
 * The main process doesn't merge nested objects, but replaces each one as a whole. The patch therefore has to include
 * their stored values as well.
 */
export function buildSavePatch(source: SettingsSaveSource): DesktopConfigPatch {
  const { debug, remoteWorkspace, ...decided } = resolveSaveSnapshot(source);
  const edits = editsOf(source.initial, source.fields);
  const preferences = { ...source.fresh.preferences, remoteWorkspace };
  for (const [key, [section, field]] of Object.entries(PREFERENCES)) {
    // Only write this if the user changed it: a stored `true` means that the user has opted in.
    if (key === 'chatAutoMemoryEnabled' && !(key in edits)) continue;
    preferences[section] = { ...preferences[section], [field]: decided[key as keyof Preferences] };
  }
  return { debug, preferences };
}
