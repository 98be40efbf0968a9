// These tests have no layout: all text has the same position, in the middle of its conversation.
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { TailFollower } from '@/ui/timeline/layout/tailFollower';
import { type ConversationState, revealHit } from './revealHit';

const highlights = new Map<string, { range: Range }>();
const marked = () => highlights.get('session-search-hit')?.range.toString();
const show = (...rows: string[]) => (document.body.innerHTML = `<div data-chat-scroller="true">${rows.join('')}</div>`);
const row = (id: string, text: string) => `<div data-message-row="${id}"><p>${text}</p></div>`;
const hitOf = (term: string) => ({ messageId: 'm1', snippet: `A ${term}`, matchedTerms: [term] }) as SessionSearchHit;

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('CSS', { escape: String, highlights });
  vi.stubGlobal(
    'Highlight',
    class {
      constructor(readonly range: Range) {}
    },
  );
  Range.prototype.getBoundingClientRect = () => new DOMRect(0, -5, 10, 10);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  document.body.replaceChildren();
  highlights.clear();
});

it('marks the hit for a while, no matter how late its message appears', () => {
  let state: ConversationState = 'loading';
  // The end of the conversation is loaded first, and it contains the same words.
  show(row('m2', 'A lantern'));
  revealHit(hitOf('lantern'), () => state);
  vi.advanceTimersByTime(60_000);
  expect(marked()).toBeUndefined();
  state = 'whole';
  show(row('m0', 'A lantern'), row('m1', 'The lantern'), row('m2', 'A lantern'));
  vi.advanceTimersByTime(2500);
  expect(marked()).toBe('lantern');
  vi.advanceTimersByTime(2600);
  expect(marked()).toBeUndefined();
});

it('stops looking for the hit when the user opens another conversation', () => {
  let state: ConversationState = 'whole';
  revealHit(hitOf('lantern'), () => state);
  vi.advanceTimersByTime(500);
  state = 'left';
  show(row('m1', 'Another lantern'));
  vi.advanceTimersByTime(5000);
  expect(marked()).toBeUndefined();
});

it('marks a hit near the top of a conversation, although the view never stays at the very top', () => {
  show(row('m1', 'The lantern'));
  Range.prototype.getBoundingClientRect = () => new DOMRect(0, -300, 10, 10);
  const scroller = document.querySelector<HTMLElement>('[data-chat-scroller]')!;
  let top = 0;
  const set = (value: number) => {
    top = Math.max(0, value);
    setTimeout(() => scroller.dispatchEvent(new Event('scroll')));
  };
  Object.defineProperties(scroller, { scrollTop: { get: () => top, set }, scrollHeight: { value: 2000 } });
  const follower = new TailFollower(scroller, { onFarFromEnd: () => {}, onOverflow: () => {} });
  revealHit(hitOf('lantern'), () => 'whole');
  vi.advanceTimersByTime(2000);
  expect(marked()).toBe('lantern');
  follower.dispose();
});
