// Passes mouse events over the image of an embedded view on to its page.
import type { ViewInput } from '../../viewWire';
import type { DrawnView } from './drawnView';

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'];
/**
 * Returns the button that is pressed during a move. If there are several, the first of left, right and middle counts.
 */
const heldButton = ({ buttons }: MouseEvent) =>
  buttons & 1 ? 'left' : buttons & 2 ? 'right' : buttons & 4 ? 'middle' : 'none';

/** Returns the modifiers in the format of the browser's protocol. */
export const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number =>
  Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);

export function forwardMouse(view: DrawnView, send: (input: ViewInput) => void): void {
  const { host, area, field } = view;
  /** Whether the button was pressed inside the view. Drags that only pass over it are ignored. */
  let pressed = false;

  const pointOf = ({ clientX, clientY }: MouseEvent) => {
    const { bounds, zoom } = view.place;
    return { x: clientX * zoom - bounds!.x, y: clientY * zoom - bounds!.y };
  };
  const forward = (type: string, event: MouseEvent, more?: Record<string, unknown>) =>
    send({
      type: 'mouse',
      event: { type, ...pointOf(event), modifiers: modifiersOf(event), buttons: event.buttons, ...more },
    });
  const withButton = (event: MouseEvent) => ({ button: BUTTONS[event.button], clickCount: event.detail });

  // Keep receiving events when the user drags or selects beyond the edge of the view.
  area.addEventListener('pointerdown', ({ pointerId }) => area.setPointerCapture(pointerId));
  area.addEventListener('mousedown', (event) => {
    event.preventDefault();
    pressed = true;
    host.removeAttribute('data-is-writing');
    // Move the field to the pointer, because the windows of input methods open at the field's position.
    const { x, y } = pointOf(event);
    Object.assign(field.style, { left: `${x / view.place.zoom}px`, top: `${y / view.place.zoom}px` });
    field.focus({ preventScroll: true });
    forward('mousePressed', event, withButton(event));
  });
  area.addEventListener('mousemove', (event) => {
    if (pressed || event.buttons === 0) forward('mouseMoved', event, { button: heldButton(event) });
  });
  area.addEventListener('mouseup', (event) => {
    // On Linux, the middle button pastes. The view's browser does this, so the window's browser must not do it too.
    event.preventDefault();
    if (pressed) forward('mouseReleased', event, withButton(event));
    pressed = event.buttons !== 0;
  });
  area.addEventListener('mouseleave', (event) => {
    if (!pressed) forward('mouseMoved', event, { x: -1, y: -1 });
  });
  area.addEventListener(
    'wheel',
    (event) => {
      // With Ctrl, the wheel zooms the window.
      if (event.ctrlKey) return;
      event.preventDefault();
      forward('mouseWheel', event, { deltaX: event.deltaX, deltaY: event.deltaY });
    },
    { passive: false },
  );
  // The view's own page decides about its context menu.
  area.addEventListener('contextmenu', (event) => event.preventDefault());
}
