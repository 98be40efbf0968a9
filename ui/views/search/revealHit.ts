// Scrolls a search hit to the middle of its conversation and highlights the words. The conversation may still be
// loading, and rows only get their real height and their rendered text when they are near the visible area. So every
// step looks up the row and the words again, until nothing moves any more.
import { CHAT_SCROLLER_ATTR, MESSAGE_ROW_ATTR } from '@/shared/constants/app';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { normalizeSearchText } from '@/shared/utils/searchText';
import { listenForTranscriptScrollIntent, TRANSCRIPT_JUMP_EVENT } from '@/ui/timeline/layout/scrollIntent';
import { type AnchorPhrase, anchorPhrases, collapse, findPhraseRange } from './phraseMatch';

const STEP_MS = 60;
/**
 * When to give up scrolling, which is usually after four seconds. A limit in seconds would end it too early on a slow
 * computer, where each step takes longer.
 */
const MAX_STEPS = 65;
const ROW_WAIT_MS = 80;
/** When to give up looking for the message. Some messages in the agent's log are never shown. */
const ROW_BUDGET_MS = 30_000;
/** The words are highlighted this long after the message was found, or later. */
const MARK_AFTER_MS = 300;
/** How long the conversation's height must stay the same before the scrolling is complete. */
const REST_MS = 500;
const WASH_LIFETIME_MS = 2600;
/** Its colour is defined in `theme.css`. */
const HIGHLIGHT_KEY = 'session-search-hit';

const NEEDLE_CHARS = 40;
const MIN_NEEDLE_CHARS = 8;

/** Removes Markdown characters, because a snippet can contain some that a rendered message doesn't. */
const lettersOf = (text: string): string => normalizeSearchText(text).replace(/[\s*_`~#>|\\-]/g, '');

/**
 * Finds a message by its id. The id of a prompt that was sent since startup differs from the one in the agent's log, so
 * such a prompt is found by its text.
 */
function findRow(messageId: string, needle: string): Element | undefined {
  const row = document.querySelector(`[${MESSAGE_ROW_ATTR}="${CSS.escape(messageId)}"]`);
  if (row || needle.length < MIN_NEEDLE_CHARS) return row ?? undefined;
  const rows = document.querySelectorAll(`[${MESSAGE_ROW_ATTR}]:not([${MESSAGE_ROW_ATTR}=""])`);
  const letters = lettersOf(needle);
  return [...rows].find(({ textContent }) => lettersOf(textContent).includes(letters));
}

const middle = ({ top, height }: DOMRect): number => top + height / 2;

/** Scrolls inside the row, because long prompts and wide code blocks have scrollbars of their own. */
function showInRow(range: Range, row: Element): void {
  for (let box = range.startContainer.parentElement; box && box !== row; box = box.parentElement) {
    const text = range.getBoundingClientRect();
    const view = box.getBoundingClientRect();
    if (text.top < view.top || text.bottom > view.bottom) box.scrollTop += middle(text) - middle(view);
    if (text.left < view.left || text.right > view.right) box.scrollLeft += text.left - view.left - view.width / 4;
  }
}

/**
 * The browser skips what is far from the view, and only estimates its height. A position in there is therefore wrong.
 * Returns the skipped box that contains the row, or the row itself if it isn't skipped.
 */
function findSkippedBox(row: Element): Element {
  let box = row;
  while (box.parentElement && box.checkVisibility?.({ contentVisibilityAuto: true }) === false) box = box.parentElement;
  return box;
}

/** Scrolls one step. The view is settled once it no longer moves, which includes the ends of the conversation. */
function centreOnPhrase(row: Element, scroller: Element, phrases: readonly AnchorPhrase[]) {
  const box = findSkippedBox(row);
  const range = box === row ? findPhraseRange(row, phrases) : undefined;
  const size = range?.getBoundingClientRect();
  if (!range || !size || (size.width === 0 && size.height === 0)) {
    box.scrollIntoView({ block: 'center' });
    return { isSettled: false };
  }
  showInRow(range, row);
  const distance = middle(range.getBoundingClientRect()) - middle(scroller.getBoundingClientRect());
  const before = scroller.scrollTop;
  // `TailFollower` doesn't let the view stay at the very top.
  const offset = Math.max(1 - before, distance);
  if (Math.abs(offset) > 1) scroller.scrollTop += offset;
  return { range, isSettled: scroller.scrollTop === before };
}

/** Makes sticky prompts scroll normally. Otherwise they would stay at the top of the view instead of its middle. */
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

/** Whether the user has left the hit's conversation, and otherwise how much of it is loaded. */
export type ConversationState = 'left' | 'loading' | 'whole';

/**
 * Starts revealing a hit, and returns immediately. It ends early if the user scrolls, sends a prompt, leaves the
 * conversation or opens another hit.
 */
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
  let steps = 0;
  let settledSteps = 0;
  let markedAt: number | undefined;
  let next = setTimeout(step, STEP_MS);
  let stopListening = nothing;

  function end(): void {
    clearTimeout(next);
    stopListening();
    restorePins();
    // Release this closure, because it keeps the whole conversation in memory.
    endLast = nothing;
  }
  endLast = end;

  function mark(range: Range): void {
    if (markedAt === undefined) washing = setTimeout(() => CSS.highlights?.delete(HIGHLIGHT_KEY), WASH_LIFETIME_MS);
    markedAt ??= performance.now();
    // Repeat this at each step, because text that is rendered again loses its highlight.
    if (performance.now() - markedAt < WASH_LIFETIME_MS) CSS.highlights?.set(HIGHLIGHT_KEY, new Highlight(range));
  }

  function step(): void {
    const now = performance.now();
    const state = getState();
    if (state === 'left') return end();
    if (state === 'loading') startedAt = now;
    // Don't search by text at first: only the end of a long conversation is loaded, and it may repeat the words.
    if (!row?.isConnected) row = findRow(messageId!, now - startedAt > REST_MS ? needle : '');
    if (!row && now - startedAt < ROW_BUDGET_MS) {
      // Check less and less often, because a search may read the whole conversation.
      next = setTimeout(step, ROW_WAIT_MS + (now - startedAt) / 10);
      return;
    }
    const scroller = row?.closest(`[${CHAT_SCROLLER_ATTR}]`);
    if (!row || !(scroller instanceof HTMLElement)) return end();
    foundAt ??= now;
    steps += 1;

    unpin(row, scroller);
    stopListening();
    // Imitate the user scrolling up, so that the conversation stops following its end.
    scroller.dispatchEvent(new WheelEvent('wheel', { deltaY: -240, bubbles: true, cancelable: true }));
    const stopIntent = listenForTranscriptScrollIntent(scroller, end);
    scroller.addEventListener(TRANSCRIPT_JUMP_EVENT, end);
    stopListening = () => {
      stopIntent();
      scroller.removeEventListener(TRANSCRIPT_JUMP_EVENT, end);
    };

    const { range, isSettled } = centreOnPhrase(row, scroller, phrases);
    // Far from the visible area, a message consists only of plain text, which is about to be replaced.
    settledSteps = isSettled && row.firstElementChild ? settledSteps + 1 : 0;
    if (scroller.scrollHeight !== height) {
      height = scroller.scrollHeight;
      heightChangedAt = now;
    }
    if (range && settledSteps >= 2 && now - foundAt > MARK_AFTER_MS) mark(range);
    if (steps === MAX_STEPS || (settledSteps >= 2 && now - heightChangedAt > REST_MS)) end();
    else next = setTimeout(step, STEP_MS);
  }
}
