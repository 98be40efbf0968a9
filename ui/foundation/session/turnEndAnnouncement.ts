// Tells the users of screen readers, once, that the agent has answered. Nothing is said while the reply streams.
import { COPY_ROOT_ATTR, MESSAGE_ROW_ATTR } from '@/shared/constants/app';
import { announce } from '../kit/StatusRegion';
import type { SessionViewState } from './types';

const SHORT_REPLY_CHARS = 300;

/** As it is drawn, without the marks of its Markdown. */
const drawnText = (messageId: string): string =>
  document.querySelector<HTMLElement>(`[${MESSAGE_ROW_ATTR}="${CSS.escape(messageId)}"] [${COPY_ROOT_ATTR}]`)
    ?.innerText ?? '';

export function announceTurnEnd(session: SessionViewState | undefined, aborted: boolean): void {
  // An alert says why the turn failed.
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
  // The last words are drawn in a moment.
  setTimeout(() => {
    const text = drawnText(reply.id);
    announce(text !== '' && text.length <= SHORT_REPLY_CHARS ? `Vexel: ${text}` : 'Vexel has replied.');
  });
}
