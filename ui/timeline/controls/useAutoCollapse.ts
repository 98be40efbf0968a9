// The open state of a card that collapses by itself once its work is done, unless the user has clicked it.
import { useCallback, useEffect, useRef, useState } from 'react';

/** Cards that would collapse within this time of each other do so one after another. */
const WINDOW_MS = 250;
const STEP_MS = 80;
const MAX_DELAY_MS = 320;
/** A card stays open for at least this long before it collapses by itself. */
const MIN_OPEN_MS = 400;

// All cards in the window share one sequence.
let lastFoldAt = 0;
let step = 0;

/** Returns how long the next card waits before it collapses. */
export function nextCollapseDelay(): number {
  const now = Date.now();
  if (now - lastFoldAt > WINDOW_MS) step = 0;
  lastFoldAt = now;
  return Math.min(step++ * STEP_MS, MAX_DELAY_MS);
}

type Update = boolean | ((open: boolean) => boolean);

interface Folding {
  appearedAt?: number;
  /** The card has collapsed or the user has clicked it, so it never collapses by itself again. */
  isOver: boolean;
  timer?: ReturnType<typeof setTimeout>;
}

/**
 * Returns the state, its setter for the user's clicks, and a function that only records that the user has interacted.
 */
export function useAutoCollapse(isComplete: boolean): [boolean, (update: Update) => void, () => void] {
  const [open, setOpenState] = useState(!isComplete);
  const folding = useRef<Folding>({ isOver: isComplete });

  useEffect(() => {
    const state = folding.current;
    state.appearedAt ??= Date.now();
    if (!isComplete || state.isOver) return undefined;
    const close = () => {
      state.isOver = true;
      setOpenState(false);
    };
    const seenFor = Date.now() - state.appearedAt;
    state.timer = setTimeout(
      () => {
        state.timer = setTimeout(close, nextCollapseDelay());
      },
      Math.max(0, MIN_OPEN_MS - seenFor),
    );
    return () => clearTimeout(state.timer);
  }, [isComplete]);

  const markTouched = useCallback(() => {
    folding.current.isOver = true;
    clearTimeout(folding.current.timer);
  }, []);
  const setOpen = useCallback(
    (update: Update) => {
      markTouched();
      setOpenState(update);
    },
    [markTouched],
  );
  return [open, setOpen, markTouched];
}
