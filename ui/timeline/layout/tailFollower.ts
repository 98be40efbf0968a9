// Keeps the end of a conversation in view while it grows, until the user scrolls up.
import { isSameList } from '@/ui/foundation/isSameList';
import { prefersReducedMotion } from '@/ui/foundation/kit/reducedMotion';
import { ReadingPlace } from './readingPlace';
import {
  listenForTranscriptScrollIntent,
  SCROLL_INTENT_THRESHOLD_PX,
  TRANSCRIPT_JUMP_EVENT,
  type TranscriptScrollIntent,
  wheelDistance,
  type WheelTurn,
} from './scrollIntent';

/** A distance this small counts as being at the end. */
const BOTTOM_EPSILON_PX = 2;
/** If the content grows by more than this, the view jumps instead of gliding. */
const FOLLOW_SNAP_PX = 80;
/** A distance this small is closed at once. */
const FOLLOW_LAND_PX = 1.5;
const FOLLOW_TAU_MS = 50;
const MAX_GLIDE_STEP_MS = 250;
/** After this time, a card that the user opened has its final height. */
const CARD_OPENS_MS = 300;
const DOUBLE_CLICK_MS = 500;
/** For this long after a gesture of the user, the browser may still be scrolling. */
const BROWSER_SCROLLS_MS = 300;
/**
 * A jump is over once its target has kept its place for this long. Until then, text that is being drawn may move it.
 */
const JUMP_RESTS_MS = 400;

/** Returns the distance of a glide's next step. */
function easedStep(rest: number, elapsedMs: number): number {
  const eased = Math.abs(rest) * (1 - Math.exp(-Math.min(elapsedMs, MAX_GLIDE_STEP_MS) / FOLLOW_TAU_MS));
  // Some screens round positions to whole pixels, so a smaller step would never arrive.
  return Math.sign(rest) * Math.min(Math.abs(rest), Math.ceil(eased));
}

export interface TailFollowerEvents {
  /** Reports whether the user is more than a screenful away from the end. */
  onFarFromEnd(isFar: boolean): void;
  onOverflow(overflows: boolean): void;
}

export class TailFollower {
  /** Whether the view glides when the content grows a little. */
  smooth = false;

  /**
   * Only the user decides this: the view follows the end, stays where it is, or follows as soon as the end is in view
   * again.
   */
  #aim: 'follow' | 'stay' | 'return' = 'follow';
  /** Where the view was, and which sizes it had, when it last followed the end. */
  #followed = { top: 0, width: 0, content: 0, view: 0 };
  /** Where the end was at the last scroll event. */
  #lastEnd = 0;
  #checkedWith: readonly unknown[] = [];
  /** Until then, the view doesn't move by itself, because the user is scrolling or may click again. */
  #heldUntil = 0;
  /** Until then, the view is on its way to the end, whatever the browser still scrolls. */
  #arrivesUntil = 0;
  /** The next step of a glide or a jump, of which there is only one at a time. */
  #frame: number | undefined;
  /** The part of `turnWheel`'s distance that hasn't been scrolled yet. */
  #wheelRest = 0;
  #cardOpens: ReturnType<typeof setTimeout> | undefined;
  readonly #place: ReadingPlace;
  readonly #stops: (() => void)[];

  /** The scroller's children are the content. */
  constructor(
    private readonly scroller: HTMLElement,
    private readonly events: TailFollowerEvents,
  ) {
    this.#place = new ReadingPlace(scroller);
    const listening = new AbortController();
    scroller.addEventListener('scroll', () => this.#checkScroll(), { passive: true, signal: listening.signal });
    const endScroll = () => {
      // Each step of a glide ends a scroll too.
      if (this.#frame === undefined) this.#settle();
    };
    scroller.addEventListener('scrollend', endScroll, { signal: listening.signal });
    scroller.addEventListener('click', ({ target }) => this.#noteClick(target), {
      capture: true,
      signal: listening.signal,
    });
    const resizes = new ResizeObserver(() => this.#settle());
    for (const element of [scroller, ...scroller.children]) resizes.observe(element);
    this.#stops = [
      () => listening.abort(),
      () => resizes.disconnect(),
      listenForTranscriptScrollIntent(scroller, (intent) => this.#respond(intent)),
    ];
  }

  /**
   * Call this after each render, before it is painted. It does nothing if the values are the same as in the last call.
   */
  check(awaitingResponse: boolean, deps: readonly unknown[]): void {
    const values = [awaitingResponse, ...deps];
    if (isSameList(values, this.#checkedWith)) return;
    const hasSent = awaitingResponse && !this.#checkedWith[0];
    this.#checkedWith = values;
    if (hasSent) {
      this.#announceJump();
      this.#aim = 'follow';
    }
    this.#settle();
  }

  scrollToBottom(): void {
    this.#announceJump();
    this.#aim = 'follow';
    const { clientHeight } = this.scroller;
    // Only the last screenful is animated, because everything that passes through the view has to be drawn.
    this.scroller.scrollTop += Math.max(0, this.#distance - clientHeight);
    this.#followed = this.#layout;
    this.#follow(clientHeight);
    this.#reportDistance();
  }

  /**
   * Scrolls a part of the conversation to `inset` pixels below the top of the view. Parts that are far away only have
   * an estimated height until they come near, so the distance is measured again on each frame, until nothing moves any
   * more or the user scrolls.
   */
  jumpTo(part: Element, inset: number): void {
    this.#announceJump();
    this.#leaveTail('stay');
    const { scroller } = this;
    let last = performance.now();
    let movedAt = last;
    const step = () => {
      const now = performance.now();
      const wanted = part.getBoundingClientRect().top - scroller.getBoundingClientRect().top - inset;
      // `#checkScroll` doesn't let the view stay at the very top.
      const rest = Math.min(this.#distance, Math.max(1 - scroller.scrollTop, wanted));
      if (Math.abs(rest) >= 1) {
        const leap = prefersReducedMotion() ? Math.abs(rest) : Math.abs(rest) - scroller.clientHeight;
        scroller.scrollTop += leap >= 1 ? Math.sign(rest) * leap : easedStep(rest, now - last);
        movedAt = now;
      }
      last = now;
      this.#frame = now - movedAt < JUMP_RESTS_MS ? requestAnimationFrame(step) : undefined;
      if (this.#frame === undefined) this.#settle();
    };
    this.#frame = requestAnimationFrame(step);
  }

  /** Scrolls as smoothly as the browser does when the wheel is turned over the text. */
  turnWheel(event: WheelTurn): void {
    const distance = wheelDistance(event);
    // Tells everything that listens for the user's gestures, such as this class.
    this.scroller.dispatchEvent(new WheelEvent('wheel', { deltaY: distance }));
    const isScrolling = this.#wheelRest !== 0;
    this.#wheelRest += distance;
    if (isScrolling) return;
    let last = performance.now();
    const step = () => {
      const now = performance.now();
      const by = prefersReducedMotion() ? this.#wheelRest : easedStep(this.#wheelRest, now - last);
      last = now;
      if (by !== 0) this.scroller.scrollTop += by;
      this.#wheelRest -= by;
      if (this.#wheelRest !== 0) requestAnimationFrame(step);
    };
    requestAnimationFrame(step);
  }

  dispose(): void {
    this.#endGlide();
    this.#wheelRest = 0;
    clearTimeout(this.#cardOpens);
    for (const stop of this.#stops) stop();
  }

  #announceJump(): void {
    this.#endGlide();
    this.#wheelRest = 0;
    // What the browser may still be scrolling no longer counts.
    this.#arrivesUntil = performance.now() + BROWSER_SCROLLS_MS;
    this.#heldUntil = 0;
    this.scroller.dispatchEvent(new Event(TRANSCRIPT_JUMP_EVENT));
  }

  get #layout() {
    const { scrollTop: top, clientWidth: width, scrollHeight: content, clientHeight: view } = this.scroller;
    return { top, width, content, view };
  }

  get #distance(): number {
    return this.scroller.scrollHeight - this.scroller.scrollTop - this.scroller.clientHeight;
  }

  get #overflows(): boolean {
    return this.scroller.scrollHeight > this.scroller.clientHeight;
  }

  #respond(intent: TranscriptScrollIntent): void {
    // The view is moving to the target of a jump. Any gesture of the user ends that.
    if (this.#aim !== 'follow') this.#endGlide();
    this.#heldUntil = performance.now() + BROWSER_SCROLLS_MS;
    if (!this.#overflows) return;
    if (intent.type === 'scrollbar') this.#leaveTail('return');
    else if (intent.direction === 'up') {
      const isShort = intent.type !== 'key' && intent.distance < SCROLL_INTENT_THRESHOLD_PX;
      if (this.#aim !== 'follow' || !isShort) this.#leaveTail('stay');
    } else {
      if (intent.type === 'wheel') {
        // The first turn after one upwards doesn't count, because the browser may not have scrolled up yet.
        const arrives = this.#aim === 'follow' || (this.#aim === 'return' && intent.distance >= this.#distance);
        this.#arrivesUntil = arrives ? this.#heldUntil : 0;
      }
      if (this.#aim === 'stay') this.#aim = 'return';
      // While the agent writes, the end moves away faster than the browser scrolls.
      if (intent.type === 'key' && intent.key === 'End') this.scrollToBottom();
      else if (intent.type === 'key') this.#checkScroll();
    }
  }

  /**
   * A user who opens a card wants to read it in place. The view therefore stops following, unless the end of the
   * conversation is still visible once the card is open.
   */
  #noteClick(target: EventTarget | null): void {
    this.#heldUntil = performance.now() + DOUBLE_CLICK_MS;
    if (this.#aim !== 'follow' || !(target instanceof Element) || !target.closest('[aria-expanded="false"]')) return;
    this.#leaveTail('stay');
    this.#cardOpens = setTimeout(() => {
      if (this.#aim === 'stay') this.#aim = 'return';
      this.#settle();
    }, CARD_OPENS_MS);
  }

  #leaveTail(aim: 'stay' | 'return'): void {
    this.#endGlide();
    clearTimeout(this.#cardOpens);
    this.#arrivesUntil = 0;
    this.#aim = aim;
    this.#reportDistance();
  }

  #checkScroll(): void {
    const { scroller } = this;
    // The browser keeps the user's position when content is added above it, but not at the very top, so stay 1 px below
    // that.
    if (scroller.scrollTop < 1) scroller.scrollTop = 1;
    this.#place.checkScroll();
    const isArriving = performance.now() < this.#arrivesUntil;
    const { top, width, content, view } = this.#layout;
    // The user may have dragged the scrollbar to the end while new text was moving it away.
    const isAtEnd = [content, this.#lastEnd].some((end) => Math.abs(end - top - view) <= BOTTOM_EPSILON_PX);
    this.#lastEnd = content;
    if (this.#aim === 'return' && (isArriving || isAtEnd)) {
      this.#aim = 'follow';
      this.#follow();
    } else if (this.#aim === 'follow') {
      const followed = this.#followed;
      // The browser moves the view up if the text has other lines or has become shorter. It may also set the view back to
      // where its own scrolling has got to.
      const isByBrowser = isArriving || width !== followed.width || content < followed.content || view > followed.view;
      if (isByBrowser || top > followed.top) followed.top = top;
      // The user has moved the focus, followed a link or dragged a selection, for example.
      else if (top <= followed.top - SCROLL_INTENT_THRESHOLD_PX) this.#leaveTail('return');
    }
    this.#reportDistance();
  }

  /** Call this when the size of the view or its content has changed, and when the view has come to rest. */
  #settle(): void {
    // A view that follows the end or glides to the target of a jump finds its own place.
    if (this.#aim === 'follow' || this.#frame !== undefined) this.#place.forget();
    else this.#place.keep();
    this.events.onOverflow(this.#overflows);
    if (this.#aim === 'return' && this.#distance <= BOTTOM_EPSILON_PX) this.#aim = 'follow';
    if (this.#aim === 'follow') this.#follow();
    this.#reportDistance();
  }

  #reportDistance(): void {
    this.events.onFarFromEnd(this.#aim !== 'follow' && this.#distance > this.scroller.clientHeight);
  }

  /**
   * Moves the view to the end, as soon as the user doesn't hold it. Over short distances, the view glides, and the rest is
   * measured again on each frame, because the text may still be growing.
   */
  #follow(glidesUpTo = this.smooth ? FOLLOW_SNAP_PX : 0, elapsedMs = 0): void {
    const { scroller } = this;
    const now = performance.now();
    const rest = this.#distance;
    const isHeld = now < this.#heldUntil || scroller.matches(':active');
    const isNear = rest > FOLLOW_LAND_PX && rest <= glidesUpTo;
    // If the view's height has changed, something below the conversation grew or shrank. The text then moves with it,
    // without a glide.
    const isSameView = scroller.clientHeight === this.#followed.view;
    const continues = isHeld || (isNear && isSameView && !prefersReducedMotion());
    if (continues && this.#frame !== undefined) return;
    this.#endGlide();
    if (!isHeld) {
      scroller.scrollTop += continues ? easedStep(rest, elapsedMs) : rest;
      this.#followed = this.#layout;
    }
    if (!continues) return;
    this.#frame = requestAnimationFrame(() => {
      this.#frame = undefined;
      this.#follow(glidesUpTo, performance.now() - now);
    });
  }

  #endGlide(): void {
    if (this.#frame !== undefined) cancelAnimationFrame(this.#frame);
    this.#frame = undefined;
  }
}
