// Shows desktop notifications when an agent has finished or needs the user.
import type { MainEventOf } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import type { NotificationSettings } from '@/shared/constants/preferences';
import { resolveToolName } from '@/shared/tools/toolNames';
import type { AgentStatus } from '@/shared/types/agentStatus';
import { beginningOf } from '@/shared/utils/truncate';
import type { Dock, Notifications } from '@/shell/contract';

const log = createLogger('notifications');

const DEDUPE_WINDOW_MS = 3_000;
/** No desktop shows more than this, and a very long text could freeze it. */
const BODY_MAX = 200;
/** macOS reports this error if the application is unsigned, or if the user has turned off its notifications. */
const MACOS_NOTIFICATION_BLOCKED_MARKER = 'UNErrorDomain error 1';

/** The events that can cause a notification, with the fields that are used. */
export type NotifiableMessage =
  | Pick<MainEventOf<'agentDone'>, 'type' | 'sessionId' | 'aborted'>
  | Pick<MainEventOf<'error'>, 'type' | 'sessionId' | 'text'>
  | Pick<MainEventOf<'requestApproval'>, 'type' | 'sessionId' | 'name'>
  | Pick<MainEventOf<'elicitationRequest'>, 'type' | 'sessionId' | 'title'>;

const SETTING_KEYS = {
  agentDone: 'onTurnComplete',
  error: 'onError',
  requestApproval: 'onApprovalNeeded',
  elicitationRequest: 'onInputNeeded',
} as const satisfies Record<NotifiableMessage['type'], keyof NotificationSettings>;

export interface NativeNotificationDeps {
  notifications: Notifications;
  dock?: Dock;
  getSettings(): NotificationSettings;
  isWindowFocused(): boolean;
  getConversationTitle(sessionId: string): string | undefined;
  /** Called when the user clicks a notification. Brings the window to the front and opens the conversation. */
  onNavigateToSession(sessionId: string): Promise<void>;
  iconPath: string;
}

export class NativeNotificationService {
  /** When the last notification of each session and type was shown. */
  private readonly recentlyFired = new Map<string, number>();
  /** When each session last failed, even if no notification was shown. */
  private readonly failedAt = new Map<string, number>();
  /** The number of notifications since the window last had the focus. */
  private pendingCount = 0;
  private hasWarnedOfBlocking = false;

  constructor(private readonly deps: NativeNotificationDeps) {}

  onEvent(event: NotifiableMessage): void {
    const { notifications, getSettings, isWindowFocused, getConversationTitle } = this.deps;
    const { sessionId } = event;
    const now = Date.now();
    if (event.type === 'error') this.failedAt.set(event.sessionId, now);
    const settings = getSettings();
    if (!notifications.isSupported() || !settings.enabled || !settings[SETTING_KEYS[event.type]]) return;
    const isFocused = isWindowFocused();
    if ((settings.onlyWhenBackground && isFocused) || !sessionId) return;
    const key = `${sessionId}:${event.type}`;
    const isRecent = (time = -Infinity) => now - time < DEDUPE_WINDOW_MS;
    // A failed turn also ends, but "Agent finished" would be wrong.
    if (isRecent(this.recentlyFired.get(key)) || (event.type === 'agentDone' && isRecent(this.failedAt.get(sessionId))))
      return;
    this.recentlyFired.set(key, now);
    this.show(sessionId, buildNotification(event, getConversationTitle(sessionId)));
    if (!isFocused) this.countOnDock();
  }

  private show(sessionId: string, texts: NotificationTexts): void {
    const { notifications, onNavigateToSession, iconPath } = this.deps;
    const notification = notifications.show({ ...texts, iconPath });
    notification.on('click', () => {
      onNavigateToSession(sessionId).catch((error: unknown) =>
        log.warn({ sessionId }, 'NotificationService click handler error', error),
      );
    });
    notification.on('failed', ({ reason }) => this.reportFailure(reason));
  }

  private reportFailure(reason: string): void {
    if (process.platform !== 'darwin' || !reason.includes(MACOS_NOTIFICATION_BLOCKED_MARKER)) {
      log.warn({ reason }, 'notification failed');
    } else if (!this.hasWarnedOfBlocking) {
      this.hasWarnedOfBlocking = true;
      const advice = 'the application must be code-signed, and allowed to notify in the system settings';
      log.warn({ reason }, `macOS blocked a notification: ${advice}`);
    }
  }

  private countOnDock(): void {
    const { dock } = this.deps;
    if (!dock) return;
    dock.bounce();
    dock.setBadge(String(++this.pendingCount));
  }

  /** Call this when the window receives the focus. */
  clearBadge(): void {
    this.pendingCount = 0;
    this.deps.dock?.setBadge('');
  }
}

interface NotificationTexts {
  title: string;
  body: string;
  subtitle?: string;
}

export function buildNotification(event: NotifiableMessage, conversationTitle?: string): NotificationTexts {
  const subtitle = conversationTitle || undefined;
  switch (event.type) {
    case 'agentDone':
      return event.aborted
        ? { title: 'Agent stopped', body: 'Turn was cancelled', subtitle }
        : { title: 'Agent finished', body: beginningOf(subtitle ?? 'Session complete', BODY_MAX), subtitle };
    case 'error':
      return { title: 'Agent error', body: beginningOf(event.text, BODY_MAX), subtitle };
    case 'requestApproval':
      return { title: 'Approval needed', body: `Tool: ${event.name ?? 'other'}`, subtitle };
    case 'elicitationRequest':
      return { title: 'Input needed', body: beginningOf(event.title, BODY_MAX), subtitle };
  }
}

/** Converts a status message from an agent in a terminal into the event that a chat would have caused. */
export function toNotifiableMessage(record: AgentStatus): NotifiableMessage | undefined {
  const { sessionId } = record;
  switch (record.type) {
    case 'agent_done':
      return record.stopReason === 'error'
        ? { type: 'error', sessionId, text: record.error || 'Something went wrong' }
        : { type: 'agentDone', sessionId, aborted: record.stopReason === 'aborted' };
    case 'agent_needs_input':
      return record.kind === 'permission'
        ? { type: 'requestApproval', sessionId, name: resolveToolName(record.toolName) }
        : { type: 'elicitationRequest', sessionId, title: record.label };
    case 'agent_running':
    case 'session_start':
    case 'session_title':
      return undefined;
  }
}

let nativeNotifications: NativeNotificationService | undefined;

/** Undefined if the desktop doesn't support notifications. */
export const getNativeNotifications = (): NativeNotificationService | undefined => nativeNotifications;
export const setNativeNotifications = (service: NativeNotificationService | undefined): void => {
  nativeNotifications = service;
};
