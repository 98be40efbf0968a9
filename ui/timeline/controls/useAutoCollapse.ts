// The open state of a card that folds by itself once its work is done. The user's own click always wins.
import { useCallback, useEffect, useRef, useState } from 'react';

/** Folds that follow each other within this time close one after another. */
const WINDOW_MS = 250;
const STEP_MS = 80;
const MAX_DELAY_MS = 320;
/** For how long a card that folds by itself could be seen. */
const MIN_OPEN_MS = 400;

// One cascade for the whole window.
let lastFoldAt = 0;
let step = 0;

/** How long the next card waits before it folds. */
export function nextCollapseDelay(): number {
  const now = Date.now();
  if (now - lastFoldAt > WINDOW_MS) step = 0;
  lastFoldAt = now;
  return Math.min(step++ * STEP_MS, MAX_DELAY_MS);
}

type Update = boolean | ((open: boolean) => boolean);

interface Folding {
  appearedAt?: number;
  /** It has folded, or the user has touched it: it never folds by itself again. */
  isOver: boolean;
  timer?: ReturnType<typeof setTimeout>;
}

/** Gives the state, its setter for the user's clicks, and a function that only notes that the user was here. */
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
