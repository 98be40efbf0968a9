// The mouse over the picture of an embedded view.
import type { ViewInput } from '../../viewWire';
import type { DrawnView } from './drawnView';

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'];
/** The button that is held during a move, by the lowest bit of `buttons`. */
const heldButton = ({ buttons }: MouseEvent) =>
  buttons & 1 ? 'left' : buttons & 2 ? 'right' : buttons & 4 ? 'middle' : 'none';

/** As the browser's protocol counts them. */
export const modifiersOf = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number =>
  Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);

export function forwardMouse(view: DrawnView, send: (input: ViewInput) => void): void {
  const { area, field } = view;
  /** The button was pressed in the view; a drag that only passes over it is none of its business. */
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

  // Dragging and selecting go on outside the view.
  area.addEventListener('pointerdown', ({ pointerId }) => area.setPointerCapture(pointerId));
  area.addEventListener('mousedown', (event) => {
    event.preventDefault();
    pressed = true;
    // Windows of input methods open here.
    const { x, y } = pointOf(event);
    Object.assign(field.style, { left: `${x / view.place.zoom}px`, top: `${y / view.place.zoom}px` });
    field.focus({ preventScroll: true });
    forward('mousePressed', event, withButton(event));
  });
  area.addEventListener('mousemove', (event) => {
    if (pressed || event.buttons === 0) forward('mouseMoved', event, { button: heldButton(event) });
  });
  area.addEventListener('mouseup', (event) => {
    // On Linux the middle button pastes, which the view's own browser does too.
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
      // Zooms the window.
      if (event.ctrlKey) return;
      event.preventDefault();
      forward('mouseWheel', event, { deltaX: event.deltaX, deltaY: event.deltaY });
    },
    { passive: false },
  );
  // The view's own page decides about its menu.
  area.addEventListener('contextmenu', (event) => event.preventDefault());
}
