// The width of one of two panes. The user changes it by dragging or with the keys. It is kept in local storage, and
// limited so that both panes have at least the room they need.
import { useCallback, useLayoutEffect, useRef, useState, type KeyboardEvent, type PointerEvent } from 'react';
import { z } from 'zod';
import { keepStored, readStored } from '../storedRecord';

export const DIVIDER_WIDTH = 4;
const DEFAULT_KEYBOARD_STEP = 16;
/** Dragging a pane below this width, or below half of its minimum, closes it. */
const COLLAPSE_BELOW = 120;

export interface ResizablePaneOptions {
  storageKey: string;
  defaultWidth: number;
  primaryMinWidth?: number;
  primaryMaxWidth?: number;
  secondaryMinWidth?: number;
  secondaryMaxWidth?: number;
  keyboardStep?: number;
  /** The pane is on the right, so dragging to the left widens it. */
  right?: boolean;
  collapsed?: boolean;
  onCollapsedChange?: (collapsed: boolean) => void;
  /** The width when the pane is opened again. By default, this is its last width. */
  uncollapseWidth?: number;
}

const widthSchema = z.number().positive();

const clamp = (width: number, min: number, max: number) => Math.max(min, Math.min(width, max));

export function useResizablePane({
  storageKey,
  defaultWidth,
  primaryMinWidth = 0,
  primaryMaxWidth = Infinity,
  secondaryMinWidth = 0,
  secondaryMaxWidth = Infinity,
  keyboardStep = DEFAULT_KEYBOARD_STEP,
  right = false,
  collapsed = false,
  onCollapsedChange,
  uncollapseWidth,
}: ResizablePaneOptions) {
  const containerRef = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState(Infinity);
  const [wanted, setWanted] = useState(() => readStored(storageKey, widthSchema) ?? defaultWidth);
  const [dragging, setDragging] = useState(false);

  // A new `storageKey` belongs to another pane, and a reopened pane may have another width. Both must apply in the same
  // render.
  const [previous, setPrevious] = useState({ storageKey, collapsed });
  if (previous.storageKey !== storageKey || previous.collapsed !== collapsed) {
    setPrevious({ storageKey, collapsed });
    if (previous.storageKey !== storageKey) setWanted(readStored(storageKey, widthSchema) ?? defaultWidth);
    else if (!collapsed && uncollapseWidth !== undefined && !dragging) setWanted(uncollapseWidth);
  }

  useLayoutEffect(() => {
    const container = containerRef.current;
    if (!container) return;
    const measure = () => setRoom(container.clientWidth > 0 ? container.clientWidth - DIVIDER_WIDTH : Infinity);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(container);
    return () => observer.disconnect();
  }, []);

  // If the window is too narrow for both panes, both minimums shrink by the same proportion.
  const share = Math.min(1, room / (primaryMinWidth + secondaryMinWidth));
  const least = primaryMinWidth && primaryMinWidth * share;
  const minWidth = Number.isFinite(room) ? Math.max(least, room - secondaryMaxWidth) : primaryMinWidth;
  const maxWidth = Math.max(minWidth, Math.min(primaryMaxWidth, room - secondaryMinWidth));
  const width = clamp(wanted, minWidth, maxWidth);

  const onPointerDown = useCallback(
    (event: PointerEvent<HTMLElement>) => {
      if (event.button !== 0) return;
      const divider = event.currentTarget;
      const startX = event.clientX;
      const startWidth = collapsed ? 0 : width;
      const closeBelow = Math.max(COLLAPSE_BELOW, primaryMinWidth / 2);
      let closed = collapsed;
      let last = width;
      divider.setPointerCapture(event.pointerId);

      const move = ({ clientX }: globalThis.PointerEvent) => {
        const raw = startWidth + (clientX - startX) * (right ? -1 : 1);
        if (onCollapsedChange && closed !== raw < closeBelow) {
          closed = !closed;
          onCollapsedChange(closed);
        }
        if (closed) return;
        last = clamp(raw, minWidth, maxWidth);
        setWanted(last);
      };
      const end = () => {
        divider.removeEventListener('pointermove', move);
        divider.removeEventListener('lostpointercapture', end);
        setDragging(false);
        // A pane that was closed by dragging reopens with its previous width.
        if (closed) setWanted(width);
        else if (last !== width) keepStored(storageKey, Math.round(last));
      };
      divider.addEventListener('pointermove', move);
      divider.addEventListener('lostpointercapture', end);
      setDragging(true);
    },
    [collapsed, width, minWidth, maxWidth, primaryMinWidth, right, onCollapsedChange, storageKey],
  );

  const onKeyDown = useCallback(
    (event: KeyboardEvent<HTMLElement>) => {
      const wider = right ? 'ArrowLeft' : 'ArrowRight';
      const narrower = right ? 'ArrowRight' : 'ArrowLeft';
      if (event.key === 'Enter' && onCollapsedChange) {
        event.preventDefault();
        onCollapsedChange(!collapsed);
        return;
      }
      if (collapsed || (event.key !== wider && event.key !== narrower)) return;
      event.preventDefault();
      const next = clamp(width + (event.key === wider ? keyboardStep : -keyboardStep), minWidth, maxWidth);
      setWanted(next);
      keepStored(storageKey, Math.round(next));
    },
    [right, onCollapsedChange, collapsed, width, keyboardStep, minWidth, maxWidth, storageKey],
  );

  return { containerRef, room, width, minWidth, maxWidth, dragging, onPointerDown, onKeyDown };
}
