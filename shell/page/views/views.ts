// Draws the embedded views over the page, at the positions that the main process sets.
import { viewChannel, type ViewPlace } from '../../viewWire';
import { OWN_CHANNEL } from '../../wire';
import { createOverlay, make } from '../overlay';
import type { Port } from '../port';
import { drawDialogs } from './dialogs';
import type { DrawnView } from './drawnView';
import { forwardKeys } from './keys';
import { forwardMouse } from './mouse';
import { drawPickers } from './pickers';
import { showPictures } from './pictures';

// The main process uses screen pixels; dividing by the zoom converts them to CSS pixels.
const STYLES = `
  .view { position: fixed; left: calc(var(--x) / var(--zoom)); top: calc(var(--y) / var(--zoom));
    width: calc(var(--width) / var(--zoom)); height: calc(var(--height) / var(--zoom));
    /* Nothing scrolls it: the browser would, to show the field when it gets the focus. */
    overflow: clip; }
  .area { width: 100%; height: 100%; user-select: none; touch-action: none; }
  canvas { display: block; width: calc(var(--drawn-width) / var(--zoom)); height: calc(var(--drawn-height) / var(--zoom)); }
  textarea { position: absolute; width: 1px; height: 20px; padding: 0; border: 0; outline: 0; opacity: 0;
    resize: none; pointer-events: none; }
`;

/** The page's element under the view, which has the focus while the view is hidden. */
const UNDER_VIEW = '[data-takes-text="view"]';

export function drawViews(port: Port): void {
  const views = new Map<number, DrawnView>();

  /** The visible view takes over the focus from the element under it. */
  function takeFocus(): void {
    const view = [...views.values()].find(({ host }) => !host.hidden);
    if (document.activeElement?.matches(UNDER_VIEW)) view?.field.focus({ preventScroll: true });
  }
  document.addEventListener('focusin', takeFocus);

  port.subscribe('#view', (value) => {
    const place = value as ViewPlace;
    const view = views.get(place.id) ?? (place.bounds && open(place));
    if (!view) return;
    // Move the view to the end. Otherwise, elements that the page has added while the view was hidden, e.g. after a
    // sign-in, would cover it.
    if (view.host.hidden && place.bounds) view.host.parentElement?.append(view.host);
    const losesFocus = !place.bounds && document.activeElement === view.host;
    // A hidden view keeps its image, so that it is visible immediately when the view is shown again.
    view.host.hidden = !place.bounds;
    if (losesFocus) document.querySelector<HTMLElement>(UNDER_VIEW)?.focus({ preventScroll: true });
    if (!place.bounds) return;
    view.place = place;
    view.frame.style.setProperty('--zoom', String(place.zoom));
    for (const [name, pixels] of Object.entries(place.bounds)) view.frame.style.setProperty(`--${name}`, `${pixels}px`);
    takeFocus();
  });
  port.subscribe('#view-gone', (id) => {
    views.get(id as number)?.host.remove();
    views.delete(id as number);
  });
  port.subscribe('#view-cursor', (value) => {
    const { id, cursor } = value as { id: number; cursor: string };
    const area = views.get(id)?.area;
    if (area) area.style.cursor = cursor;
  });

  function open(place: ViewPlace): DrawnView {
    const frame = make('div', { className: 'view' });
    const area = make('div', { className: 'area' });
    const canvas = document.createElement('canvas');
    const field = document.createElement('textarea');
    field.setAttribute('aria-label', 'Web page');
    area.append(canvas, field);
    frame.append(area, document.createElement('slot'));
    // Add it to the page's first element, which contains everything except dialogs, menus and notices. These must stay
    // above the view.
    const host = createOverlay(frame, STYLES, document.body.firstElementChild ?? document.body);
    host.dataset.view = String(place.id);
    const view: DrawnView = { host, frame, area, canvas, field, place };
    views.set(place.id, view);
    showPictures(view, port);
    forwardMouse(view, (input) => port.send(OWN_CHANNEL + viewChannel(place.id), input));
    return view;
  }

  drawDialogs(port, views);
  drawPickers(port, views);
  forwardKeys(
    ({ target }) => [...views.values()].find(({ host }) => host === target),
    ({ place }, input) => port.send(OWN_CHANNEL + viewChannel(place.id), input),
  );
}
