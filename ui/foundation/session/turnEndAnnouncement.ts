// Announces to screen readers, once, that the agent has replied. Nothing is announced while the reply streams.
import { COPY_ROOT_ATTR, MESSAGE_ROW_ATTR } from '@/shared/constants/app';
import { announce } from '../kit/StatusRegion';
import type { SessionViewState } from './types';

const SHORT_REPLY_CHARS = 300;

/** The text as rendered, without Markdown syntax. */
const drawnText = (messageId: string): string =>
  document.querySelector<HTMLElement>(`[${MESSAGE_ROW_ATTR}="${CSS.escape(messageId)}"] [${COPY_ROOT_ATTR}]`)
    ?.innerText ?? '';

export function announceTurnEnd(session: SessionViewState | undefined, aborted: boolean): void {
  // An alert already says why the turn failed.
  if (!session || session.error || session.authRequired) return;
  if (aborted) {
    announce('Stopped');
    return;
  }
  const reply = session.turnReplied && session.timeline.findLast(({ kind }) => kind === 'assistant-message');
  if (!reply) {
    announce('Vexel has finished.');
    return;
  }
  // The last words are rendered a moment later.
  setTimeout(() => {
    const text = drawnText(reply.id);
    announce(text !== '' && text.length <= SHORT_REPLY_CHARS ? `Vexel: ${text}` : 'Vexel has replied.');
  });
}
