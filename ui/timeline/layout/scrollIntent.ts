// Reports the user's scroll gestures in a conversation, so that they can be told apart from scrolling by the program.

export const SCROLL_INTENT_THRESHOLD_PX = 4;
const SCROLLBAR_GRAB_WIDTH_PX = 16;
/** Dispatched on the scroller when the user jumps elsewhere: by sending a prompt, with the rail, or to the bottom. */
export const TRANSCRIPT_JUMP_EVENT = 'transcriptjump';

type Direction = 'up' | 'down';

export const READING_KEY_DIRECTIONS: Readonly<Record<string, Direction>> = {
  ArrowUp: 'up',
  PageUp: 'up',
  Home: 'up',
  ArrowDown: 'down',
  PageDown: 'down',
  End: 'down',
};

export type WheelTurn = Pick<WheelEvent, 'deltaY' | 'ctrlKey' | 'shiftKey'>;

export type TranscriptScrollIntent =
  | { type: 'wheel' | 'touch'; direction: Direction; distance: number }
  | { type: 'scrollbar' }
  | { type: 'key'; key: string; direction: Direction };

/** Returns how far the wheel scrolls down. With Ctrl it zooms instead, and with Shift it scrolls sideways. */
export const wheelDistance = ({ deltaY, ctrlKey, shiftKey }: WheelTurn): number => (ctrlKey || shiftKey ? 0 : deltaY);

/** Listens until the returned function is called. */
export function listenForTranscriptScrollIntent(
  scroller: HTMLElement,
  onIntent: (intent: TranscriptScrollIntent) => void,
): () => void {
  const listening = new AbortController();
  const passive = { passive: true, signal: listening.signal };
  let touchStart = 0;

  const moved = (type: 'wheel' | 'touch', down: number) => {
    if (down !== 0) onIntent({ type, direction: down < 0 ? 'up' : 'down', distance: Math.abs(down) });
  };

  scroller.addEventListener('wheel', (event) => moved('wheel', wheelDistance(event)), passive);
  scroller.addEventListener(
    'touchstart',
    ({ touches }) => {
      touchStart = touches[0]?.clientY ?? 0;
    },
    passive,
  );
  // The content follows the finger: moving it down shows what is further up.
  scroller.addEventListener(
    'touchmove',
    ({ touches }) => moved('touch', touchStart - (touches[0]?.clientY ?? touchStart)),
    passive,
  );
  scroller.addEventListener(
    'pointerdown',
    ({ target, clientX }) => {
      const isOnScrollbar = clientX > scroller.getBoundingClientRect().right - SCROLLBAR_GRAB_WIDTH_PX;
      if (target === scroller && isOnScrollbar) onIntent({ type: 'scrollbar' });
    },
    passive,
  );
  scroller.addEventListener(
    'keydown',
    ({ target, defaultPrevented, key }) => {
      const direction = READING_KEY_DIRECTIONS[key];
      if (target === scroller && !defaultPrevented && direction) onIntent({ type: 'key', key, direction });
    },
    { signal: listening.signal },
  );
  return () => listening.abort();
}
