// Keyboard navigation in a list of rows. Tab enters the list at a single row and then moves through that row's
// controls. The arrow keys, Home and End move between rows.
import { useCallback, useLayoutEffect, useRef, useState, type FocusEvent, type KeyboardEvent } from 'react';
import { USER_CONTENT } from '../telemetry/capture/testIds';

interface RowFocusOptions {
  /** The rows are side by side. */
  horizontal?: boolean;
  /** Don't scroll the active row into view, because the caller does that itself. */
  noAutoScroll?: boolean;
}

interface Row {
  id: string;
  index: number;
}

/** If the row no longer exists, the one that took its place is used. */
function placeOf({ id, index }: Row, ids: readonly string[]): number {
  const now = ids.indexOf(id);
  return now >= 0 ? now : Math.min(index, ids.length - 1);
}

/**
 * `ids` lists the rows in order. `start` is the active row: it is scrolled into view, and Tab enters the list there.
 */
export function useRowFocus(
  ids: readonly string[],
  start?: string,
  { horizontal = false, noAutoScroll = false }: RowFocusOptions = {},
) {
  const listRef = useRef<HTMLDivElement>(null);
  const [chosen, setChosen] = useState<Row>();
  const wantsFocus = useRef(false);
  /**
   * Whether a row has keyboard focus. If such a row is removed, the list keeps the focus. After a mouse click it
   * doesn't, because the composer may take the focus.
   */
  const hasFocus = useRef(false);

  const index = chosen ? placeOf(chosen, ids) : Math.max(0, ids.indexOf(start ?? ''));
  const stop = ids[index];

  const listedStart = start !== undefined && ids.includes(start) ? start : undefined;
  useLayoutEffect(() => {
    if (listedStart === undefined || noAutoScroll) return;
    const rows = listRef.current?.querySelectorAll<HTMLElement>('[data-row]') ?? [];
    [...rows].find((row) => row.dataset.row === listedStart)?.scrollIntoView({ block: 'nearest' });
  }, [listedStart, noAutoScroll]);

  useLayoutEffect(() => {
    // An element that is removed while it has the focus doesn't report a blur.
    const lostFocus = hasFocus.current && document.activeElement === document.body;
    if (!wantsFocus.current && !lostFocus) return;
    wantsFocus.current = false;
    listRef.current?.querySelector<HTMLElement>('[data-row-stop]')?.focus();
  });

  const onFocus = useCallback(
    (event: FocusEvent) => {
      hasFocus.current = event.target.matches(':focus-visible');
      const id = event.target.closest<HTMLElement>('[data-row]')?.dataset.row;
      if (id !== undefined) setChosen({ id, index: ids.indexOf(id) });
    },
    [ids],
  );
  const onBlur = useCallback(
    ({ currentTarget, relatedTarget }: FocusEvent) => {
      hasFocus.current = false;
      if (listedStart !== undefined && !currentTarget.contains(relatedTarget)) setChosen(undefined);
    },
    [listedStart],
  );
  const focusRow = useCallback(
    (next: number) => {
      wantsFocus.current = true;
      setChosen({ id: ids[next]!, index: next });
    },
    [ids],
  );
  const onKeyDown = useCallback(
    (event: KeyboardEvent) => {
      const last = ids.length - 1;
      const next = {
        [horizontal ? 'ArrowRight' : 'ArrowDown']: Math.min(index + 1, last),
        [horizontal ? 'ArrowLeft' : 'ArrowUp']: Math.max(index - 1, 0),
        Home: 0,
        End: last,
      }[event.key];
      if (next === undefined || event.altKey || event.ctrlKey || event.metaKey || ids.length === 0) return;
      event.preventDefault();
      focusRow(next);
    },
    [ids, index, horizontal, focusRow],
  );
  return { stop, stopIndex: index, focusRow, listProps: { ...USER_CONTENT, ref: listRef, onFocus, onBlur, onKeyDown } };
}

/** For the element that opens the row. */
export const rowStopProps = (isStop: boolean) => (isStop ? { tabIndex: 0, 'data-row-stop': '' } : { tabIndex: -1 });
