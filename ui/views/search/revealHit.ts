// Brings the place that a search has found to the middle of its conversation, and marks the words there. The conversation
// is still loading then: rows get their real heights, and their drawn text, only when they come near the view. So row and
// words are looked up again at every step, until all rests.
import { CHAT_SCROLLER_ATTR, MESSAGE_ROW_ATTR } from '@/shared/constants/app';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { normalizeSearchText } from '@/shared/utils/searchText';
import { listenForTranscriptScrollIntent, TRANSCRIPT_JUMP_EVENT } from '@/ui/timeline/layout/scrollIntent';
import { type AnchorPhrase, anchorPhrases, collapse, findPhraseRange } from './phraseMatch';

/** From when the message is in the page: a long conversation takes its time to get there. */
const REVEAL_BUDGET_MS = 4000;
const STEP_MS = 60;
const ROW_WAIT_MS = 80;
/** Some messages of a log are never shown. */
const ROW_BUDGET_MS = 30_000;
/** So long the view has to hold still before the words are marked, */
const MARK_AFTER_MS = 300;
/** and before it counts as at rest. */
const REST_MS = 500;
const WASH_LIFETIME_MS = 2600;
/** `theme.css` has its colour. */
const HIGHLIGHT_KEY = 'session-search-hit';

const NEEDLE_CHARS = 40;
const MIN_NEEDLE_CHARS = 8;

/** A snippet is cut from Markdown, of which a drawn message shows no marks. */
const lettersOf = (text: string): string => normalizeSearchText(text).replace(/[\s*_`~#>|\\-]/g, '');

/** By its id; a prompt of this very run has another one on the screen than in the agent's log, and is known by its text. */
function findRow(messageId: string, needle: string): Element | undefined {
  const row = document.querySelector(`[${MESSAGE_ROW_ATTR}="${CSS.escape(messageId)}"]`);
  if (row || needle.length < MIN_NEEDLE_CHARS) return row ?? undefined;
  const rows = document.querySelectorAll(`[${MESSAGE_ROW_ATTR}]:not([${MESSAGE_ROW_ATTR}=""])`);
  const letters = lettersOf(needle);
  return [...rows].find(({ textContent }) => lettersOf(textContent).includes(letters));
}

const middle = ({ top, height }: DOMRect): number => top + height / 2;

/** A long prompt, and a wide block of code, scroll by themselves. */
function showInRow(range: Range, row: Element): void {
  for (let box = range.startContainer.parentElement; box && box !== row; box = box.parentElement) {
    const text = range.getBoundingClientRect();
    const view = box.getBoundingClientRect();
    if (text.top < view.top || text.bottom > view.bottom) box.scrollTop += middle(text) - middle(view);
    if (text.left < view.left || text.right > view.right) box.scrollLeft += text.left - view.left - view.width / 4;
  }
}

/** One step. It is settled when nothing is left to scroll: at its ends, a conversation has no more to give. */
function centreOnPhrase(row: Element, scroller: Element, phrases: readonly AnchorPhrase[]) {
  const range = findPhraseRange(row, phrases);
  const size = range?.getBoundingClientRect();
  if (!range || !size || (size.width === 0 && size.height === 0)) {
    row.scrollIntoView({ block: 'center' });
    return { isSettled: false };
  }
  showInRow(range, row);
  const offset = middle(range.getBoundingClientRect()) - middle(scroller.getBoundingClientRect());
  const before = scroller.scrollTop;
  if (Math.abs(offset) > 1) scroller.scrollTop += offset;
  return { range, isSettled: scroller.scrollTop === before };
}

/** A prompt that stays at the top of the view would never get to the middle. */
function unpin(row: Element, scroller: Element): void {
  for (let box = row as HTMLElement; box !== scroller; box = box.parentElement!) {
    if (getComputedStyle(box).position !== 'sticky') continue;
    box.style.position = 'static';
    box.dataset.revealStatic = 'true';
  }
}

function restorePins(): void {
  for (const box of document.querySelectorAll<HTMLElement>('[data-reveal-static]')) {
    box.style.position = '';
    delete box.dataset.revealStatic;
  }
}

const nothing = (): void => {};
let endLast = nothing;
let washing: ReturnType<typeof setTimeout> | undefined;

/** What became of the conversation in which something is to be shown. */
export type ConversationState = 'left' | 'loading' | 'whole';

/** Returns at once. The newest counts; the user's own scrolling ends it, and so does a prompt or leaving the conversation. */
export function revealHit(hit: SessionSearchHit, getState: () => ConversationState): void {
  const { messageId } = hit;
  if (!messageId) return;
  endLast();
  clearTimeout(washing);
  CSS.highlights?.delete(HIGHLIGHT_KEY);

  const phrases = anchorPhrases(hit);
  const needle = normalizeSearchText(collapse(hit.snippet)).slice(0, NEEDLE_CHARS);
  let startedAt = performance.now();
  let row: Element | undefined;
  let foundAt: number | undefined;
  let height: number | undefined;
  let heightChangedAt = startedAt;
  let settledSteps = 0;
  let markedAt: number | undefined;
  let next = setTimeout(step, STEP_MS);
  let stopListening = nothing;

  function end(): void {
    clearTimeout(next);
    stopListening();
    restorePins();
    // It holds the whole conversation, which may be closed by now.
    endLast = nothing;
  }
  endLast = end;

  function mark(range: Range): void {
    if (markedAt === undefined) washing = setTimeout(() => CSS.highlights?.delete(HIGHLIGHT_KEY), WASH_LIFETIME_MS);
    markedAt ??= performance.now();
    // Again at each step: text that is drawn anew takes its mark with it.
    if (performance.now() - markedAt < WASH_LIFETIME_MS) CSS.highlights?.set(HIGHLIGHT_KEY, new Highlight(range));
  }

  function step(): void {
    const now = performance.now();
    const state = getState();
    if (state === 'left') return end();
    if (state === 'loading') startedAt = now;
    // At first only the end of a long conversation is there, where the same words may stand again.
    if (!row?.isConnected) row = findRow(messageId!, now - startedAt > REST_MS ? needle : '');
    if (!row && now - startedAt < ROW_BUDGET_MS) {
      // Ever less often: it may have read the whole conversation.
      next = setTimeout(step, ROW_WAIT_MS + (now - startedAt) / 10);
      return;
    }
    const scroller = row?.closest(`[${CHAT_SCROLLER_ATTR}]`);
    if (!row || !(scroller instanceof HTMLElement)) return end();
    foundAt ??= now;

    unpin(row, scroller);
    stopListening();
    // As when the user scrolls up: the conversation stops following its end.
    scroller.dispatchEvent(new WheelEvent('wheel', { deltaY: -240, bubbles: true, cancelable: true }));
    const stopIntent = listenForTranscriptScrollIntent(scroller, end);
    scroller.addEventListener(TRANSCRIPT_JUMP_EVENT, end);
    stopListening = () => {
      stopIntent();
      scroller.removeEventListener(TRANSCRIPT_JUMP_EVENT, end);
    };

    const { range, isSettled } = centreOnPhrase(row, scroller, phrases);
    // Far from the view a message is nothing but its plain text, which is about to be replaced.
    settledSteps = isSettled && row.firstElementChild ? settledSteps + 1 : 0;
    if (scroller.scrollHeight !== height) {
      height = scroller.scrollHeight;
      heightChangedAt = now;
    }
    if (range && settledSteps >= 2 && now - foundAt > MARK_AFTER_MS) mark(range);
    if (now - foundAt > REVEAL_BUDGET_MS || (settledSteps >= 2 && now - heightChangedAt > REST_MS)) end();
    else next = setTimeout(step, STEP_MS);
  }
}
