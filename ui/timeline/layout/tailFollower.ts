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
/** For this long after a jump, arriving at the end doesn't mean that the user wants to stay there. */
const JUMP_INTENT_MS = 1200;
/** If the content grows by more than this, the view jumps instead of gliding. */
const FOLLOW_SNAP_PX = 80;
const FOLLOW_LAND_PX = 1.5;
const FOLLOW_TAU_MS = 50;
const MAX_GLIDE_STEP_MS = 250;
/** After this time, a card that the user opened has its final height. */
const CARD_OPENS_MS = 300;
const DOUBLE_CLICK_MS = 500;
/** For this long after the wheel was turned, the browser may still be scrolling. */
const WHEEL_SCROLLS_MS = 300;
/**
 * A jump is over once its target has kept its place for this long. Until then, text that is being drawn may move it.
 */
const JUMP_RESTS_MS = 400;

/** Returns the distance of a glide's next step. */
function easedStep(rest: number, elapsedMs: number): number {
  const eased = Math.abs(rest) * (1 - Math.exp(-Math.min(elapsedMs, MAX_GLIDE_STEP_MS) / FOLLOW_TAU_MS));
  // Some screens round positions to whole pixels, so a smaller step would never arrive.
  return Math.sign(rest) * Math.max(1, eased);
}

interface Sizes {
  width: number;
  content: number;
  view: number;
}

export interface TailFollowerEvents {
  /** Reports whether the user is more than a screenful away from the end. */
  onFarFromEnd(isFar: boolean): void;
  onOverflow(overflows: boolean): void;
}

export class TailFollower {
  /** Whether the view glides when the content grows a little. */
  smooth = false;
  /** The beginning of the conversation hasn't been loaded yet. */
  growsAbove = false;

  #following = true;
  #followed: Sizes = { width: 0, content: 0, view: 0 };
  /** The scroll position when it was last read. */
  #top = 0;
  #awaiting = false;
  #checkedWith: readonly unknown[] = [];
  #intent: 'none' | 'up' | 'down' | 'jump' = 'none';
  #upwardWheel = 0;
  #clickedAt = -Infinity;
  #wheeledDownAt = -Infinity;
  /** Whether the last turn of the wheel was long enough to get to the end. */
  #isNearEnd = false;
  #glide: number | undefined;
  /** The part of `turnWheel`'s distance that hasn't been scrolled yet, and the frame that continues with it. */
  #wheelRest = 0;
  #wheelFrame: number | undefined;
  #jumpTimer: ReturnType<typeof setTimeout> | undefined;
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
    scroller.addEventListener('scrollend', () => this.#keepPlace(), { signal: listening.signal });
    scroller.addEventListener('click', ({ target }) => this.#noteClick(target), {
      capture: true,
      signal: listening.signal,
    });
    const resizes = new ResizeObserver(() => this.#checkSize());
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
    this.#checkedWith = values;
    const hasSent = awaitingResponse && !this.#awaiting;
    this.#awaiting = awaitingResponse;
    if (hasSent) {
      this.#announceJump();
      this.#following = true;
    }
    if (hasSent || (this.#following && this.scroller.scrollHeight !== this.#followed.content)) this.#follow();
    this.events.onOverflow(this.#overflows);
  }

  scrollToBottom(): void {
    this.#announceJump();
    this.#endGlide();
    this.#following = true;
    this.#intent = 'none';
    this.#upwardWheel = 0;
    this.#followed = this.#sizes;
    this.events.onFarFromEnd(false);
    this.scroller.scrollTo({
      top: this.scroller.scrollHeight,
      behavior: prefersReducedMotion() ? 'instant' : 'smooth',
    });
  }

  leaveTail(): void {
    this.#following = false;
    this.#upwardWheel = 0;
    this.#endGlide();
    this.#intent = 'jump';
    clearTimeout(this.#jumpTimer);
    this.#jumpTimer = setTimeout(() => {
      if (this.#intent === 'jump') this.#intent = 'none';
    }, JUMP_INTENT_MS);
    this.#reportDistance();
  }

  /**
   * Scrolls a part of the conversation to `inset` pixels below the top of the view. Parts that are far away only have
   * an estimated height until they come near, so the distance is measured again on each frame, until nothing moves any
   * more or the user scrolls.
   */
  jumpTo(part: Element, inset: number): void {
    this.#announceJump();
    this.leaveTail();
    const { scroller } = this;
    let last = performance.now();
    let movedAt = last;
    const step = () => {
      const now = performance.now();
      const wanted = part.getBoundingClientRect().top - scroller.getBoundingClientRect().top - inset;
      const rest = Math.max(-scroller.scrollTop, Math.min(wanted, this.#distance));
      if (Math.abs(rest) >= 1) {
        // Only the last screenful is animated, because everything that passes through the view has to be drawn.
        const leap = prefersReducedMotion() ? Math.abs(rest) : Math.abs(rest) - scroller.clientHeight;
        scroller.scrollTop += leap >= 1 ? Math.sign(rest) * leap : easedStep(rest, now - last);
        movedAt = now;
      }
      last = now;
      this.#glide = now - movedAt < JUMP_RESTS_MS ? requestAnimationFrame(step) : undefined;
      this.#keepPlace();
    };
    this.#glide = requestAnimationFrame(step);
  }

  /** Scrolls as smoothly as the browser does when the wheel is turned over the text. */
  turnWheel(event: WheelTurn): void {
    const distance = wheelDistance(event);
    // Tells everything that listens for the user's gestures, such as this class.
    this.scroller.dispatchEvent(new WheelEvent('wheel', { deltaY: distance }));
    this.#wheelRest += distance;
    if (this.#wheelFrame !== undefined) return;
    let last = performance.now();
    const step = () => {
      const now = performance.now();
      const rest = this.#wheelRest;
      const by = Math.abs(rest) < 1 || prefersReducedMotion() ? rest : easedStep(rest, now - last);
      last = now;
      this.scroller.scrollTop += by;
      this.#wheelRest -= by;
      this.#wheelFrame = this.#wheelRest === 0 ? undefined : requestAnimationFrame(step);
    };
    this.#wheelFrame = requestAnimationFrame(step);
  }

  dispose(): void {
    this.#endGlide();
    this.#endWheelTurn();
    clearTimeout(this.#jumpTimer);
    clearTimeout(this.#cardOpens);
    for (const stop of this.#stops) stop();
  }

  #endWheelTurn(): void {
    if (this.#wheelFrame !== undefined) cancelAnimationFrame(this.#wheelFrame);
    this.#wheelFrame = undefined;
    this.#wheelRest = 0;
  }

  #announceJump(): void {
    this.#endWheelTurn();
    this.scroller.dispatchEvent(new Event(TRANSCRIPT_JUMP_EVENT));
  }

  get #sizes(): Sizes {
    const { clientWidth: width, scrollHeight: content, clientHeight: view } = this.scroller;
    return { width, content, view };
  }

  get #distance(): number {
    return this.scroller.scrollHeight - this.scroller.scrollTop - this.scroller.clientHeight;
  }

  /**
   * Whether the view has moved up. If the text has the same lines and nothing has become shorter, only the user can have
   * caused that, for example by moving the focus, following a link or dragging a selection.
   */
  get #hasLeftEnd(): boolean {
    // The browser may set the view back to where its own scrolling has got to.
    if (this.#isWheeling) return false;
    const { width, content, view } = this.#sizes;
    const followed = this.#followed;
    const hasChanged = width !== followed.width || content < followed.content || view > followed.view;
    return !hasChanged && this.scroller.scrollTop < this.#top - 1 && this.#distance > BOTTOM_EPSILON_PX;
  }

  get #overflows(): boolean {
    return this.scroller.scrollHeight > this.scroller.clientHeight;
  }

  /** Whether the browser may still be scrolling down. */
  get #isWheeling(): boolean {
    return performance.now() - this.#wheeledDownAt < WHEEL_SCROLLS_MS;
  }

  /**
   * Whether the view must not move by itself: the browser is scrolling, the mouse button is down in the conversation, or
   * the second click of a double click may follow.
   */
  get #isHeld(): boolean {
    const isPressed = this.scroller.matches(':active') || performance.now() - this.#clickedAt < DOUBLE_CLICK_MS;
    return isPressed || this.#isWheeling;
  }

  #respond(intent: TranscriptScrollIntent): void {
    // If the view glides without following the end, it is moving to the target of a jump. Any gesture of the user ends
    // that.
    if (!this.#following) this.#endGlide();
    if (intent.type === 'scrollbar') {
      this.#intent = 'none';
      this.#stopFollowing();
    } else if (intent.direction === 'down') {
      if (intent.type === 'wheel') {
        // The first turn after one upwards doesn't count, because the browser may not have scrolled up yet.
        this.#isNearEnd = this.#intent === 'down' && intent.distance >= this.#distance;
        this.#wheeledDownAt = performance.now();
      }
      this.#upwardWheel = 0;
      this.#intent = intent.type === 'key' ? 'none' : 'down';
      // While the agent writes, the end moves away faster than the browser scrolls.
      if (intent.type === 'key' && intent.key === 'End') this.scrollToBottom();
      else if (intent.type === 'key') this.#checkScroll();
    } else {
      this.#intent = 'up';
      if (intent.type === 'wheel') this.#upwardWheel += intent.distance;
      const distance =
        intent.type === 'wheel' ? this.#upwardWheel : intent.type === 'touch' ? intent.distance : Infinity;
      if (distance >= SCROLL_INTENT_THRESHOLD_PX) this.#stopFollowing();
    }
  }

  /**
   * A user who opens a card wants to read it in place. The view therefore stops following, unless the end of the
   * conversation is still visible once the card is open.
   */
  #noteClick(target: EventTarget | null): void {
    this.#clickedAt = performance.now();
    if (!this.#following || !(target instanceof Element) || !target.closest('[aria-expanded="false"]')) return;
    this.#endGlide();
    clearTimeout(this.#cardOpens);
    this.#cardOpens = setTimeout(() => {
      this.#cardOpens = undefined;
      this.#following = this.#distance <= BOTTOM_EPSILON_PX;
      this.#keepPlace();
      this.#reportDistance();
    }, CARD_OPENS_MS);
  }

  #stopFollowing(): void {
    if (!this.#overflows) return;
    this.#following = false;
    this.#reportDistance();
  }

  #checkScroll(): void {
    // The browser keeps the user's position when content is added above it, but not at the very top, so stay 1 px below
    // that.
    if (this.growsAbove && this.scroller.scrollTop < 1) this.scroller.scrollTop = 1;
    this.#place.checkScroll();
    if (this.#hasLeftEnd) this.#stopFollowing();
    this.#top = this.scroller.scrollTop;
    const isAtEnd = this.#distance <= BOTTOM_EPSILON_PX;
    // The view has moved, so the wheel hasn't scrolled a box in the conversation instead.
    const isArriving = this.#isNearEnd && this.#isWheeling;
    if ((isAtEnd || isArriving) && this.#intent !== 'up' && this.#intent !== 'jump') {
      this.#following = true;
      this.#followed = this.#sizes;
      this.#intent = 'none';
      this.#upwardWheel = 0;
      this.#isNearEnd = false;
      if (!isAtEnd) this.#follow();
    }
    this.#reportDistance();
  }

  /** A view that follows the end or glides to the target of a jump finds its own place. */
  #keepPlace(): void {
    if (this.#following || this.#glide !== undefined) this.#place.forget();
    else this.#place.keep();
  }

  #checkSize(): void {
    this.#keepPlace();
    this.events.onOverflow(this.#overflows);
    if (!this.#following || isSameList(Object.values(this.#sizes), Object.values(this.#followed)))
      this.#reportDistance();
    else this.#follow();
  }

  #reportDistance(): void {
    this.events.onFarFromEnd(!this.#following && this.#distance > this.scroller.clientHeight);
  }

  #follow(): void {
    if (this.#cardOpens !== undefined) return;
    if (this.#isHeld) {
      this.#endGlide();
      this.#glide = requestAnimationFrame(() => {
        this.#glide = undefined;
        if (this.#following) this.#follow();
      });
      return;
    }
    const sizes = this.#sizes;
    // If the view's height has changed, something below the conversation grew or shrank. The text then moves with it,
    // without a glide.
    const isSameView = sizes.view === this.#followed.view;
    this.#followed = sizes;
    const rest = Math.abs(this.#distance);
    const glides = this.smooth && isSameView && rest <= FOLLOW_SNAP_PX && !prefersReducedMotion();
    if (!glides || this.#glide === undefined) {
      this.#endGlide();
      if (glides && rest > FOLLOW_LAND_PX) this.#startGlide();
      else this.scroller.scrollTop = sizes.content - sizes.view;
    }
    this.#top = this.scroller.scrollTop;
  }

  /** Measures the distance again on each frame, so that the glide keeps up with text that is still growing. */
  #startGlide(): void {
    let last = performance.now();
    const step = () => {
      this.#glide = undefined;
      if (!this.#following) return;
      if (this.#isHeld) return this.#follow();
      const now = performance.now();
      const rest = this.#distance;
      const hasArrived = rest <= FOLLOW_LAND_PX;
      this.scroller.scrollTop += hasArrived ? rest : easedStep(rest, now - last);
      last = now;
      if (!hasArrived) this.#glide = requestAnimationFrame(step);
    };
    this.#glide = requestAnimationFrame(step);
  }

  #endGlide(): void {
    if (this.#glide !== undefined) cancelAnimationFrame(this.#glide);
    this.#glide = undefined;
  }
}
