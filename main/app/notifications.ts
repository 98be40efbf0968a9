// Connects desktop notifications with the conversations: provides their titles, and opens one when its notification is
// clicked.
import type { Emit } from '@/bridge/events';
import type { ConfigManager } from '@/main/core/config/configManager';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { getCurrentWindow, showCurrentWindow } from '@/main/core/window/mainWindow';
import type { SessionSwitchService } from '@/main/orchestration/sessionSwitch';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { NativeNotificationService, setNativeNotifications } from '@/main/workspace/nativeNotifications';
import type { Shell } from '@/shell/contract';

const log = createLogger('notifications');

export interface NotificationDeps {
  shell: Shell;
  emit: Emit;
  configManager: ConfigManager;
  sessionStore: SessionStore;
  /** A function, because the session switch is created after the notifications. */
  getSessionSwitch(): SessionSwitchService;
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
        onNavigateToSession: (sessionId) => openConversation(deps, sessionId),
        iconPath,
      })
    : undefined;
  setNativeNotifications(service);
  return service;
}

async function openConversation(deps: NotificationDeps, sessionId: string): Promise<void> {
  const { shell, emit, sessionStore, getSessionSwitch } = deps;
  showCurrentWindow(shell);
  // Don't switch to a session that has been deleted in the meantime: `switch` would create an empty one.
  if (!sessionStore.findMetaSync(sessionId)) return;
  try {
    const session = await getSessionSwitch().switchUnlessLeft(sessionId);
    if (session) emit({ type: 'navigateToSession', sessionId: session.id, scope: session.scope });
  } catch (error) {
    log.warn({ sessionId, error: loggedMessage(error) }, 'openSession before navigate failed');
  }
}
