import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { TailFollower } from './tailFollower';

const VIEW = 500;
let content = 2000;
let width = 600;
let resized = () => {};
let scroller: HTMLElement;
let follower: TailFollower;
const onFarFromEnd = vi.fn();

const distance = () => content - scroller.scrollTop - VIEW;
const wheel = (deltaY: number, keys = {}) =>
  scroller.dispatchEvent(Object.assign(new WheelEvent('wheel', { deltaY }), keys));
/** Moves a finger on the screen. */
function swipe(from: number, to: number): void {
  const touch = (type: string, clientY: number) => Object.assign(new Event(type), { touches: [{ clientY }] });
  scroller.dispatchEvent(touch('touchstart', from));
  scroller.dispatchEvent(touch('touchmove', to));
}
const key = (name: string) => scroller.dispatchEvent(new KeyboardEvent('keydown', { key: name }));
function scrollTo(top: number): void {
  scroller.scrollTop = top;
  scroller.dispatchEvent(new Event('scroll'));
}
/** Turns the wheel a little, which the browser scrolls at once. */
function nudge(deltaY: number): void {
  wheel(deltaY);
  scrollTo(scroller.scrollTop + deltaY);
}
function grow(by: number): void {
  content += by;
  resized();
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(callback: () => void) {
        resized = callback;
      }
      observe() {}
      disconnect() {}
    },
  );
  content = 2000;
  scroller = document.createElement('div');
  let top = 0;
  Object.defineProperties(scroller, {
    clientWidth: { get: () => width },
    clientHeight: { value: VIEW },
    scrollHeight: { get: () => content },
    scrollTop: {
      get: () => top,
      set: (value: number) => {
        top = Math.max(0, Math.min(value, content - VIEW));
      },
    },
  });
  scroller.innerHTML = '<button aria-expanded="false">Worked</button>';
  follower = new TailFollower(scroller, { onFarFromEnd, onOverflow: () => {} });
  follower.check(false, []);
});

afterEach(() => {
  follower.dispose();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it('opens at the end and follows it', () => {
  expect(distance()).toBe(0);
  grow(200);
  expect(distance()).toBe(0);
});

it('stays at the end when the window changes its width, although the browser moves the view up', () => {
  width += 100;
  content += 40;
  scrollTo(scroller.scrollTop - 30);
  resized();
  expect(distance()).toBe(0);
});

it('never stays at the very top, because the browser would not keep that position when earlier messages appear', () => {
  wheel(-2000);
  scrollTo(0);
  expect(scroller.scrollTop).toBe(1);
});

it.each<[string, () => void, boolean]>([
  ['the wheel turns 3 px up', () => nudge(-3), true],
  [
    'the wheel turns 3 px and 1 px up',
    () => {
      nudge(-3);
      nudge(-1);
    },
    false,
  ],
  [
    'the wheel turns up, down and up',
    () => {
      nudge(-3);
      nudge(1);
      nudge(-1);
    },
    true,
  ],
  ['the wheel zooms', () => wheel(-120, { ctrlKey: true }), true],
  ['a finger moves the text down', () => swipe(100, 140), false],
  ['a finger moves the text up', () => swipe(140, 100), true],
  ['the user presses Page Up', () => key('PageUp'), false],
  ['the prompt rail jumps', () => follower.jumpTo(scroller.firstElementChild!, 0), false],
])('knows whether to continue following when %s', (_case, gesture, follows) => {
  gesture();
  grow(200);
  vi.advanceTimersByTime(400);
  expect(distance() === 0).toBe(follows);
});

it('keeps the text in place while the user selects some of it with the mouse', () => {
  const matches = vi.spyOn(scroller, 'matches').mockReturnValue(true);
  grow(200);
  vi.advanceTimersByTime(5000);
  expect(distance()).toBe(200);
  // The second click of a double click must hit the same word.
  matches.mockReturnValue(false);
  scroller.click();
  grow(200);
  vi.advanceTimersByTime(300);
  expect(distance()).toBe(400);
  vi.advanceTimersByTime(300);
  expect(distance()).toBe(0);
});

it('keeps the view in place while the user reads, and reports when the end is more than a screenful away', () => {
  wheel(-240);
  scrollTo(1200);
  grow(100);
  expect(scroller.scrollTop).toBe(1200);
  expect(onFarFromEnd).toHaveBeenLastCalledWith(false);
  grow(200);
  expect(onFarFromEnd).toHaveBeenLastCalledWith(true);
  follower.scrollToBottom();
  expect(onFarFromEnd).toHaveBeenLastCalledWith(false);
  grow(100);
  expect(distance()).toBe(0);
});

it('stays where the user reads when a wider window makes the text much shorter', () => {
  let textTop = 800;
  const rect = (y: number, height: number) => new DOMRect(0, y, width, height);
  scroller.getBoundingClientRect = () => rect(0, VIEW);
  scroller.firstElementChild!.getBoundingClientRect = () => rect(textTop - scroller.scrollTop, 100);
  wheel(-500);
  wheel(20);
  scrollTo(textTop);
  scroller.dispatchEvent(new Event('scrollend'));
  width *= 2;
  content /= 2;
  textTop /= 2;
  // The browser moves the view to the new end, and reports that before the new size.
  scrollTo(scroller.scrollTop);
  resized();
  expect(scroller.scrollTop).toBe(textTop);

  // The user is still scrolling.
  scrollTo(100);
  width /= 2;
  resized();
  expect(scroller.scrollTop).toBe(100);
});

it('follows again once the user has scrolled back down to the end, or sends something', () => {
  wheel(-240);
  scrollTo(1000);
  scrollTo(content);
  grow(200);
  expect(distance()).toBe(200);
  wheel(100);
  scrollTo(content);
  grow(200);
  vi.advanceTimersByTime(400);
  expect(distance()).toBe(0);

  // The text may grow before the browser has scrolled.
  wheel(-240);
  scrollTo(1000);
  key('End');
  grow(200);
  expect(distance()).toBe(0);

  wheel(-240);
  scrollTo(1000);
  follower.check(true, []);
  expect(distance()).toBe(0);
});

it('follows again if the end moves away while the browser scrolls there', () => {
  wheel(-240);
  scrollTo(1300);
  wheel(120);
  scrollTo(1400);
  wheel(120);
  grow(50);
  scrollTo(1500);
  grow(50);
  // The browser continues from where it was.
  scrollTo(1480);
  vi.advanceTimersByTime(400);
  expect(distance()).toBe(0);
  grow(50);
  expect(distance()).toBe(0);

  // The wheel turns up and slightly back before the browser has scrolled.
  wheel(-240);
  wheel(20);
  scrollTo(1400);
  grow(50);
  vi.advanceTimersByTime(400);
  expect(scroller.scrollTop).toBe(1400);

  // The wheel scrolls a box in the conversation.
  for (const deltaY of [240, 240]) wheel(deltaY);
  vi.advanceTimersByTime(400);
  expect(scroller.scrollTop).toBe(1400);
});

it('follows again if the user drags the scrollbar to the end, even if that moves away at the last moment', () => {
  scroller.dispatchEvent(new MouseEvent('pointerdown'));
  scrollTo(1000);
  scrollTo(1400);
  grow(100);
  scrollTo(1500);
  vi.advanceTimersByTime(400);
  expect(distance()).toBe(0);
});

it('jumps to the end although the wheel has just been turned over the arrow', () => {
  Object.assign(scroller, { scrollTo: ({ top }: ScrollToOptions) => scrollTo(top!) });
  for (const deltaY of [-240, 120]) {
    follower.turnWheel({ deltaY, ctrlKey: false, shiftKey: false });
    vi.advanceTimersByTime(50);
    follower.scrollToBottom();
    vi.advanceTimersByTime(400);
    expect(distance()).toBe(0);
  }
});

it('stays where the user has moved the focus or followed a link, until the user returns to the end', () => {
  scrollTo(1000);
  grow(200);
  expect(scroller.scrollTop).toBe(1000);
  scrollTo(content);
  grow(200);
  expect(distance()).toBe(0);

  // The browser itself moves the view up when the content becomes shorter.
  content -= 300;
  scrollTo(content);
  grow(100);
  expect(distance()).toBe(0);

  // The text moves up while the view glides to new text below it.
  follower.smooth = true;
  grow(50);
  vi.advanceTimersByTime(32);
  scrollTo(1000);
  vi.advanceTimersByTime(1000);
  grow(50);
  expect(scroller.scrollTop).toBe(1000);
});

it('does not start following when a jump ends at the bottom', () => {
  follower.jumpTo(scroller.firstElementChild!, 0);
  scrollTo(content);
  grow(200);
  expect(distance()).toBe(200);
  wheel(100);
  scrollTo(content);
  grow(200);
  vi.advanceTimersByTime(400);
  expect(distance()).toBe(0);
});

it('glides over small growth and jumps over large growth', () => {
  follower.smooth = true;
  grow(50);
  expect(distance()).toBe(50);
  vi.advanceTimersByTime(32);
  expect(distance()).toBeGreaterThan(0);
  expect(distance()).toBeLessThan(50);
  grow(100);
  expect(distance()).toBe(0);
  grow(20);
  vi.advanceTimersByTime(1000);
  expect(distance()).toBe(0);
});

it('keeps a card in place when the user opens it, and follows again once it is closed', () => {
  scroller.querySelector('button')!.click();
  const { scrollTop } = scroller;
  grow(150);
  vi.advanceTimersByTime(300);
  grow(30);
  expect(scroller.scrollTop).toBe(scrollTop);
  grow(-180);
  grow(200);
  vi.advanceTimersByTime(300);
  expect(distance()).toBe(0);
});

it('returns to the end when the user sends something, whatever the user did just before', () => {
  scroller.querySelector('button')!.click();
  wheel(-240);
  follower.check(true, []);
  // The browser continues to scroll up.
  scrollTo(1400);
  scroller.dispatchEvent(new Event('scrollend'));
  grow(150);
  vi.advanceTimersByTime(300);
  grow(30);
  expect(distance()).toBe(0);
});

it('adjusts a jump while its target moves, and ends it when the user scrolls', () => {
  let place = 300;
  const part = { getBoundingClientRect: () => ({ top: place - scroller.scrollTop }) } as Element;
  follower.jumpTo(part, 12);
  vi.advanceTimersByTime(100);
  // The content above the target has received its real height.
  place = 700;
  vi.advanceTimersByTime(1000);
  expect(scroller.scrollTop).toBeCloseTo(688, 0);
  grow(100);
  expect(scroller.scrollTop).toBeCloseTo(688, 0);

  place = 100;
  follower.jumpTo(part, 12);
  vi.advanceTimersByTime(50);
  wheel(40);
  const { scrollTop } = scroller;
  vi.advanceTimersByTime(1000);
  expect(scroller.scrollTop).toBe(scrollTop);
  expect(scrollTop).toBeGreaterThan(100);
});
