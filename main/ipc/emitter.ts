// Sends events from the services of the main process to the page.
import { type Emit, MAIN_EVENT_CHANNEL, type MainEvent, type MainEventType } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import { readSubagentSessionLink } from '@/shared/acp/content';
import { isSettled, SESSION_UPDATE } from '@/shared/acp/protocol';
import type { Page } from '@/shell/contract';

const log = createLogger('ipc');

/** These events can occur hundreds of times per second, so they are only logged at debug level. */
const HIGH_FREQUENCY_EVENT_TYPES = new Set<MainEventType>([
  'streamToken',
  'thinkToken',
  'ptyData',
  'terminalData',
  'terminalOutput',
  'toolCallUpdate',
]);

/**
 * While a command runs, each update repeats its whole output. A busy page only needs the latest of those that have the
 * same fields, but every handoff, because the turn may end before the next update.
 */
function replaceableKey(event: MainEvent): string | undefined {
  if (event.type === 'subagentNotification') {
    const { sessionId, update } = event.notification;
    if (update.sessionUpdate !== SESSION_UPDATE.toolCallUpdate) return undefined;
    // Perhaps only one of the updates contains it.
    const link = readSubagentSessionLink(update.content);
    return [sessionId, update.toolCallId, update.status, link, ...Object.keys(update)].join();
  }
  if (event.type !== 'toolCallUpdate' || isSettled(event.status) || event.handoff) return undefined;
  return [event.sessionId, event.toolCallId, event.status, ...Object.keys(event)].join();
}

/** Never throws. Events are lost while there is no page: a page requests what it needs when it loads. */
export function createEmitter(getPage: () => Pick<Page, 'isDestroyed' | 'send'> | null | undefined): Emit {
  /**
   * The number of calls that have begun and turns that have ended. Updates from before aren't replaced: the agent may
   * have reused the call's id, and the end of a turn depends on what its calls were doing.
   */
  let boundaries = 0;
  return (event) => {
    try {
      const page = getPage();
      if (!page || page.isDestroyed()) return;
      const sessionId = 'sessionId' in event && typeof event.sessionId === 'string' ? event.sessionId : undefined;
      const level = HIGH_FREQUENCY_EVENT_TYPES.has(event.type) ? 'debug' : 'info';
      log[level]({ dir: 'push', eventType: event.type, ...(sessionId !== undefined && { sessionId }) });
      if (event.type === 'toolCall' || event.type === 'agentDone') boundaries += 1;
      const key = replaceableKey(event);
      page.send(MAIN_EVENT_CHANNEL, event, key && `${boundaries},${key}`);
    } catch {
      // The page was closed between the check and `send`.
    }
  };
}

/**
 * Holds back notices until `release`. A notice is sent only once and the page can't request it later, so those from
 * startup have to wait for the first page. Repeated notices are shown once.
 */
export function holdNotices(emit: Emit): { emit: Emit; release(): void } {
  let held: Map<string, MainEvent> | undefined = new Map();
  return {
    emit(event) {
      if (held && event.type === 'notify') held.set(event.message, event);
      else emit(event);
    },
    release() {
      const notices = held;
      held = undefined;
      notices?.forEach((notice) => emit(notice));
    },
  };
}
