// The desktop configuration's defaults for new sessions, with built-in values for everything that it leaves out.
import { CHAT_DEFAULT_MODEL_ID, CODE_DEFAULT_MODEL_ID } from '@/shared/constants/models';
import {
  type ComposerGesture,
  DEFAULT_COMPOSER_GESTURE,
  DEFAULT_DIFF_VIEW,
  type DiffView,
} from '@/shared/constants/preferences';
import type { ConfigPreferences, DesktopConfig } from '@/shared/types/config';
import {
  type AppMode,
  type CodeMode,
  DEFAULT_APP_MODE,
  DEFAULT_CODE_MODE,
  DEFAULT_PERMISSION_MODE,
  type PermissionMode,
  type SessionScope,
} from '@/shared/types/session';

export interface ModeDefaults {
  model: string;
  permissionMode: PermissionMode;
}

export interface ChatDefaults extends ModeDefaults {
  autoMemory: boolean;
}

export interface CodeDefaults extends ModeDefaults {
  codeMode: CodeMode;
  diffView: DiffView;
}

type Config = Pick<DesktopConfig, 'preferences'> | null | undefined;

export function resolveChatDefaults(config: Config): ChatDefaults {
  const chat = config?.preferences?.chat;
  return {
    model: chat?.defaultModel || CHAT_DEFAULT_MODEL_ID,
    permissionMode: chat?.defaultPermissionMode || DEFAULT_PERMISSION_MODE,
    autoMemory: chat?.defaultAutoMemory ?? true,
  };
}

export function resolveCodeDefaults(config: Config): CodeDefaults {
  const code = config?.preferences?.code;
  return {
    model: code?.defaultModel || CODE_DEFAULT_MODEL_ID,
    permissionMode: code?.defaultPermissionMode || DEFAULT_PERMISSION_MODE,
    codeMode: code?.defaultCodeMode || DEFAULT_CODE_MODE,
    diffView: code?.defaultDiffView || DEFAULT_DIFF_VIEW,
  };
}

/** Every mode except chat uses the defaults of code sessions. */
export function resolveModeDefaults(
  scope: SessionScope,
  codeDefaults: CodeDefaults,
  chatDefaults: ChatDefaults,
): ModeDefaults {
  const { model, permissionMode } = scope === 'chat' ? chatDefaults : codeDefaults;
  return { model, permissionMode };
}

export type RemoteWorkspaceBinding = NonNullable<ConfigPreferences['remoteWorkspace']>;

/** The remote workspace in which sessions run when the user picks "Remote" for them. */
export const resolveRemoteWorkspacePreference = (config: Config): RemoteWorkspaceBinding | null =>
  config?.preferences?.remoteWorkspace ?? null;

export const resolveDefaultMode = (config: Config): AppMode =>
  config?.preferences?.general?.defaultMode ?? DEFAULT_APP_MODE;

export const resolveComposerGesture = (config: Config): ComposerGesture =>
  config?.preferences?.general?.composerGesture ?? DEFAULT_COMPOSER_GESTURE;
