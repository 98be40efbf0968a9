// The one way by which services of the main process tell the page that something happened.
import { type Emit, MAIN_EVENT_CHANNEL, type MainEvent, type MainEventType } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import type { Page } from '@/shell/contract';

const log = createLogger('ipc');

/** These come by the hundred a second; their log lines are for debugging only. */
const HIGH_FREQUENCY_EVENT_TYPES = new Set<MainEventType>([
  'streamToken',
  'thinkToken',
  'ptyData',
  'terminalData',
  'terminalOutput',
  'toolCallUpdate',
]);

/** Never throws. What is emitted while there is no page is lost: a page asks for what it needs when it loads. */
export function createEmitter(getPage: () => Pick<Page, 'isDestroyed' | 'send'> | null | undefined): Emit {
  return (event) => {
    try {
      const page = getPage();
      if (!page || page.isDestroyed()) return;
      const sessionId = 'sessionId' in event && typeof event.sessionId === 'string' ? event.sessionId : undefined;
      const level = HIGH_FREQUENCY_EVENT_TYPES.has(event.type) ? 'debug' : 'info';
      log[level]({ dir: 'push', eventType: event.type, ...(sessionId !== undefined && { sessionId }) });
      page.send(MAIN_EVENT_CHANNEL, event);
    } catch {
      // The page went away between the question and the push.
    }
  };
}

/**
 * A notice is said once, and no page can ask for it. So those of the start wait for the first page. One that is repeated
 * meanwhile shows once.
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
