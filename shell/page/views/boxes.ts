// Draws what the page of an embedded view asks (alert, confirm, prompt) over that view alone.
import { boxChannel, type BoxAnswer, type ViewBox } from '../../viewWire';
import { OWN_CHANNEL } from '../../wire';
import { isEditable } from '../menuRequest';
import { CONTROLS, createOverlay, line, make } from '../overlay';
import type { Port } from '../port';
import type { DrawnView } from './drawnView';

const STYLES = `${CONTROLS}
  .cover { position: absolute; inset: 0; display: flex; padding: 16px; background: var(--overlay, #00000080); }
  form { min-width: 0; display: flex; flex-direction: column; gap: 12px; width: 400px; max-height: 100%; margin: auto; padding: 16px;
    box-shadow: var(--shadow-dialog, 0 24px 64px -16px #0006); }
  form:focus-visible { outline: none; }
  h2 { overflow-wrap: anywhere; }
  p { overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
  input { flex: none; }
  .row { flex-wrap: wrap; }
  .row .row { margin-left: auto; }
`;

interface DrawnBox {
  host: HTMLElement;
  close(): void;
}

export function drawBoxes(port: Port, views: Map<number, DrawnView>): void {
  const drawn = new Map<number, DrawnBox>();
  const close = (id: number) => {
    drawn.get(id)?.close();
    drawn.delete(id);
  };
  /** The box goes at once: a second press of a key would answer the page's next question before it can be read. */
  const answer = (id: number, given: BoxAnswer) => {
    close(id);
    port.send(OWN_CHANNEL + boxChannel(id), given);
  };

  port.subscribe('#view-box', (message) => {
    const { id, box } = message as { id: number; box?: ViewBox };
    const view = views.get(id);
    if (!box) return close(id);
    if (!view || drawn.has(id)) return;
    const question = draw(view, box, (given) => answer(id, given));
    drawn.set(id, question);
  });

  // Heard before the page, whose shortcuts would act.
  window.addEventListener(
    'keydown',
    (event) => {
      const [id] = [...drawn].find(([, { host }]) => host === event.target) ?? [];
      if (id === undefined) return;
      event.stopImmediatePropagation();
      if (event.key !== 'Escape' || event.isComposing) return;
      event.preventDefault();
      answer(id, { accept: false });
    },
    true,
  );
}

function draw(view: DrawnView, box: ViewBox, answer: (answer: BoxAnswer) => void): DrawnBox {
  // Takes the focus at a click on its text, so that Escape still reaches it.
  const form = make('form', { tabIndex: -1, className: 'panel', role: 'alertdialog', ariaLabel: `${box.from} says` });
  const text = make('input', { type: 'text', value: box.text, ariaLabel: 'Answer' });
  const accept = make('button', { textContent: 'OK', className: 'main' });
  const button = (textContent: string, given: BoxAnswer) => {
    const element = make('button', { type: 'button', textContent });
    element.addEventListener('click', () => answer(given));
    return element;
  };
  form.append(
    make('h2', { textContent: `${box.from} says` }),
    make('p', { textContent: box.message }),
    ...(box.kind === 'prompt' ? [text] : []),
    line(
      ...(box.canStop ? [button('Stop asking', { accept: false, stop: true })] : []),
      line(...(box.kind === 'alert' ? [] : [button('Cancel', { accept: false })]), accept),
    ),
  );
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    answer({ accept: true, ...(box.kind === 'prompt' && { text: text.value }) });
  });

  const first = box.kind === 'prompt' ? text : accept;
  const cover = make('div', { className: 'cover' });
  cover.append(form);
  // A click on the page behind it leads back to the question.
  cover.addEventListener('mousedown', (event) => {
    if (event.target !== cover) return;
    event.preventDefault();
    first.focus();
  });
  const host = createOverlay(cover, STYLES, view.host);
  // Whoever writes elsewhere in the window must not answer by a key that was meant for that.
  if (document.activeElement === view.host || !isEditable(document.activeElement)) {
    first.focus();
    text.select();
  }
  // The page would get its keys only after the answer.
  view.field.disabled = true;
  return {
    host,
    close: () => {
      view.field.disabled = false;
      if (document.activeElement === host) view.field.focus({ preventScroll: true });
      host.remove();
    },
  };
}
