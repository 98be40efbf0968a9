// Connects desktop notifications with the conversations: provides their titles, and shows one when its notification is
// clicked.
import type { Emit } from '@/bridge/events';
import type { ConfigManager } from '@/main/core/config/configManager';
import { getCurrentWindow, showCurrentWindow } from '@/main/core/window/mainWindow';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { NativeNotificationService, setNativeNotifications } from '@/main/workspace/nativeNotifications';
import type { Shell } from '@/shell/contract';

export interface NotificationDeps {
  shell: Shell;
  emit: Emit;
  configManager: ConfigManager;
  sessionStore: SessionStore;
  iconPath: string;
}

/** Returns `undefined` if the desktop doesn't support notifications. */
export function createNativeNotifications(deps: NotificationDeps): NativeNotificationService | undefined {
  const { shell, configManager, sessionStore, iconPath } = deps;
  const service = shell.notifications.isSupported()
    ? new NativeNotificationService({
        notifications: shell.notifications,
        dock: shell.dock,
        getSettings: () => configManager.getConfig().notifications,
        isWindowFocused: () => getCurrentWindow()?.isFocused() ?? false,
        getConversationTitle: (sessionId) => sessionStore.findMetaSync(sessionId)?.title,
        onNavigateToSession: async (sessionId) => showConversation(deps, sessionId),
        iconPath,
      })
    : undefined;
  setNativeNotifications(service);
  return service;
}

function showConversation({ shell, emit, sessionStore }: NotificationDeps, sessionId: string): void {
  showCurrentWindow(shell);
  // The session may have been deleted in the meantime.
  const session = sessionStore.findMetaSync(sessionId);
  // The page opens it like a clicked row in a sidebar, so that it can't replace anything the user opens later.
  if (session) emit({ type: 'navigateToSession', sessionId, scope: session.scope });
}
