// Shows the dialogs of a view's page (`alert`, `confirm`, `prompt`) over that view only.
import { dialogChannel, type DialogAnswer, type ViewDialog } from '../../viewWire';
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

interface DrawnDialog {
  host: HTMLElement;
  close(): void;
}

export function drawDialogs(port: Port, views: Map<number, DrawnView>): void {
  const drawn = new Map<number, DrawnDialog>();
  const close = (id: number) => {
    drawn.get(id)?.close();
    drawn.delete(id);
  };
  /**
   * Close the dialog immediately. Otherwise, pressing the key twice would answer the page's next question before the
   * user can read it.
   */
  const answer = (id: number, given: DialogAnswer) => {
    close(id);
    port.send(OWN_CHANNEL + dialogChannel(id), given);
  };

  port.subscribe('#view-dialog', (message) => {
    const { id, dialog } = message as { id: number; dialog?: ViewDialog };
    const view = views.get(id);
    if (!dialog) return close(id);
    if (!view || drawn.has(id)) return;
    const question = draw(view, dialog, (given) => answer(id, given));
    drawn.set(id, question);
  });

  // Handle keys before the page, so that they don't trigger its shortcuts.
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

function draw(view: DrawnView, dialog: ViewDialog, answer: (answer: DialogAnswer) => void): DrawnDialog {
  // Focusable, so that Escape still works after a click on the text.
  const form = make('form', {
    tabIndex: -1,
    className: 'panel',
    role: 'alertdialog',
    ariaLabel: `${dialog.from} says`,
  });
  const text = make('input', { type: 'text', value: dialog.text, ariaLabel: 'Answer' });
  const accept = make('button', { textContent: 'OK', className: 'main' });
  const button = (textContent: string, given: DialogAnswer) => {
    const element = make('button', { type: 'button', textContent });
    element.addEventListener('click', () => answer(given));
    return element;
  };
  form.append(
    make('h2', { textContent: `${dialog.from} says` }),
    make('p', { textContent: dialog.message }),
    ...(dialog.kind === 'prompt' ? [text] : []),
    line(
      ...(dialog.canStop ? [button('Block dialogs', { accept: false, stop: true })] : []),
      line(...(dialog.kind === 'alert' ? [] : [button('Cancel', { accept: false })]), accept),
    ),
  );
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    answer({ accept: true, ...(dialog.kind === 'prompt' && { text: text.value }) });
  });

  const first = dialog.kind === 'prompt' ? text : accept;
  const cover = make('div', { className: 'cover' });
  cover.append(form);
  // A click outside the dialog returns the focus to it.
  cover.addEventListener('mousedown', (event) => {
    if (event.target !== cover) return;
    event.preventDefault();
    first.focus();
  });
  const host = createOverlay(cover, STYLES, view.host);
  // Don't move the focus here while the user is typing elsewhere in the window, because the next key could answer the
  // question.
  if (document.activeElement === view.host || !isEditable(document.activeElement)) {
    first.focus();
    text.select();
  }
  // Disable the view's input field. The page would receive keys that are typed now only after the question is answered.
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
