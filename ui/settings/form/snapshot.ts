// The settings that the Save button writes. Settings that the user didn't change keep the value that is stored at that
// moment.
import type { ComposerGesture, DiffView } from '@/shared/constants/preferences';
import type { DesktopConfig, DesktopConfigPatch } from '@/shared/types/config';
import type { AppMode, CodeMode, PermissionMode } from '@/shared/types/session';
import {
  resolveChatDefaults,
  resolveCodeDefaults,
  resolveComposerGesture,
  resolveDefaultMode,
  type RemoteWorkspaceBinding,
  resolveRemoteWorkspacePreference,
} from '@/ui/foundation/configDefaults';

export interface SettingsSnapshot {
  debug: boolean;
  remoteWorkspace: RemoteWorkspaceBinding | null;
  defaultMode: AppMode;
  composerGesture: ComposerGesture;
  chatPermissionMode: PermissionMode;
  chatModel: string;
  chatAutoMemoryEnabled: boolean;
  codePermissionMode: PermissionMode;
  codeModel: string;
  codeMode: CodeMode;
  codeDiffView: DiffView;
}

const remoteWorkspaceBindingsEqual = (one: RemoteWorkspaceBinding | null, other: RemoteWorkspaceBinding | null) =>
  one?.workspaceId === other?.workspaceId;

/** Returns the defaults if there is no configuration. */
export function buildSnapshot(config?: DesktopConfig): SettingsSnapshot {
  const chat = resolveChatDefaults(config);
  const code = resolveCodeDefaults(config);
  return {
    debug: config?.debug ?? false,
    remoteWorkspace: resolveRemoteWorkspacePreference(config),
    defaultMode: resolveDefaultMode(config),
    composerGesture: resolveComposerGesture(config),
    chatPermissionMode: chat.permissionMode,
    chatModel: chat.model,
    chatAutoMemoryEnabled: chat.autoMemory,
    codePermissionMode: code.permissionMode,
    codeModel: code.model,
    codeMode: code.codeMode,
    codeDiffView: code.diffView,
  };
}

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
  const { preferences } = source.fresh;
  const decided = resolveSaveSnapshot(source);
  const { chatAutoMemoryEnabled } = editsOf(source.initial, source.fields);
  return {
    debug: decided.debug,
    preferences: {
      ...preferences,
      remoteWorkspace: decided.remoteWorkspace,
      general: { ...preferences.general, defaultMode: decided.defaultMode, composerGesture: decided.composerGesture },
      chat: {
        ...preferences.chat,
        defaultModel: decided.chatModel,
        defaultPermissionMode: decided.chatPermissionMode,
        // Only write this if the user changed it: a stored `true` means that the user has opted in.
        ...(chatAutoMemoryEnabled !== undefined && { defaultAutoMemory: chatAutoMemoryEnabled }),
      },
      code: {
        ...preferences.code,
        defaultModel: decided.codeModel,
        defaultPermissionMode: decided.codePermissionMode,
        defaultCodeMode: decided.codeMode,
        defaultDiffView: decided.codeDiffView,
      },
    },
  };
}
