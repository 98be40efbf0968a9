// Shows the pop-ups of fields in embedded views. An invisible copy of the field is placed over it in the window, so
// that the window's browser opens the real pop-up there.
import { pickerChannel, type Picker, type PickerChoice } from '../../viewWire';
import { OWN_CHANNEL } from '../../wire';
import { createOverlay, make } from '../overlay';
import type { Port } from '../port';
import type { DrawnView } from './drawnView';

// The view's measurements are in screen pixels.
const STYLES = `
  input, select { position: absolute; zoom: calc(1 / var(--zoom)); opacity: 0; pointer-events: none; }
`;

type Twin = HTMLInputElement | HTMLSelectElement;

export function drawPickers(port: Port, views: Map<number, DrawnView>): void {
  /**
   * The last copy of a field. It stays until the user makes a choice or the next pop-up opens, because nothing reports
   * that a pop-up was closed without a choice.
   */
  let last: HTMLElement | undefined;

  port.subscribe('#view-picker', (message) => {
    const { id, picker } = message as { id: number; picker?: Picker };
    const view = views.get(id);
    // Without a picker, the view has loaded another page. Then remove the field only if it belongs to this view.
    if (picker || view?.host.contains(last ?? null)) last?.remove();
    // What the user had begun to type is gone too.
    if (!picker) view?.host.removeAttribute('data-is-writing');
    if (!view || !picker) return;
    const twin = picker.type === 'select' ? makeSelect(picker) : makeInput(picker);
    twin.tabIndex = -1;
    const { at, width, height, style } = picker;
    Object.assign(twin.style, style, {
      left: `${at?.x}px`,
      top: `${at?.y}px`,
      width: `${width}px`,
      height: `${height}px`,
    });
    for (const event of ['input', 'change'] as const) {
      twin.addEventListener(event, () => {
        const value = twin instanceof HTMLSelectElement ? String(twin.selectedIndex) : twin.value;
        port.send(OWN_CHANNEL + pickerChannel(id), { event, value } satisfies PickerChoice);
        if (event === 'change') last?.remove();
      });
    }
    last = createOverlay(twin, STYLES, view.host);
    // Force a layout, because a date picker opens at the position that its field had in the last layout, and this field
    // is new.
    twin.getBoundingClientRect();
    try {
      twin.showPicker();
    } catch {
      // The browser allows this only for some seconds after a click or key press. The user can still change the field
      // with the keyboard.
    }
  });
}

const makeInput = ({ type, min, max, step, value }: Picker): Twin => make('input', { type, min, max, step, value });

function makeSelect({ options, value }: Picker): Twin {
  const select = document.createElement('select');
  let group: HTMLOptGroupElement | undefined;
  for (const { label, isDisabled, isHidden, group: name } of options) {
    if (name !== group?.label) {
      group = name === undefined ? undefined : make('optgroup', { label: name });
      if (group) select.append(group);
    }
    (group ?? select).append(make('option', { textContent: label, disabled: isDisabled, hidden: isHidden }));
  }
  select.selectedIndex = Number(value);
  return select;
}
