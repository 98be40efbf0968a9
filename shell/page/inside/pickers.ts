// The pop-ups of fields: options, dates, times, colours. A page's browser opens them where nobody sees them; the shell
// then shows the window's own in their place.
import type { Picker, PickerChoice, PickerOption } from '../../viewWire';
import { toViewPoint } from './place';

type Field = HTMLSelectElement | HTMLInputElement;

const OPEN = ':is(select, input):open';
/** Only these, or keys and clicks that follow them, open something. */
const GESTURES = ['mousedown', 'keydown'];

/** What the pop-up takes over from its field. */
const STYLES = ['font', 'color', 'backgroundColor', 'colorScheme', 'direction'] as const;

/** A longer list would hold up the window for seconds. What is left out is reached by typing in the closed field. */
const MAX_OPTIONS = 5000;
const LABEL_LENGTH = 1000;

/** The one whose pop-up was asked for last. */
let field: Field | undefined;
/** What that pop-up offers, whatever the page does to its list meanwhile. */
let offered: HTMLOptionElement[] = [];

const isPicked = (element: EventTarget | undefined): element is Field =>
  (element instanceof HTMLSelectElement || element instanceof HTMLInputElement) &&
  element.matches(OPEN) &&
  // The page draws the options itself.
  getComputedStyle(element).appearance !== 'base-select';

const describeOption = (option: HTMLOptionElement): PickerOption => {
  const group = option.closest('optgroup');
  return {
    label: option.label.slice(0, LABEL_LENGTH),
    isDisabled: option.disabled || group?.disabled === true,
    isHidden: getComputedStyle(option).display === 'none',
    group: group?.label.slice(0, LABEL_LENGTH),
  };
};

/** Those around the chosen one, if there are too many. */
function offer({ options, selectedIndex }: HTMLSelectElement): HTMLOptionElement[] {
  const start = Math.min(selectedIndex - MAX_OPTIONS / 2, options.length - MAX_OPTIONS);
  return Array.from(options).slice(Math.max(0, start)).slice(0, MAX_OPTIONS);
}

function describe(element: Field): Picker {
  const { x, y, width, height } = element.getBoundingClientRect();
  const style = getComputedStyle(element);
  const isSelect = element instanceof HTMLSelectElement;
  offered = isSelect ? offer(element) : [];
  const { min, max, step } = isSelect ? { min: '', max: '', step: '' } : element;
  return {
    at: toViewPoint({ x, y }),
    width,
    height,
    type: isSelect ? 'select' : element.type,
    value: isSelect ? String(offered.findIndex(({ selected }) => selected)) : element.value,
    min,
    max,
    step,
    options: offered.map(describeOption),
    style: Object.fromEntries(STYLES.map((name) => [name, style[name]])),
  };
}

export function watchPickers(tell: (picker: Picker) => void): void {
  if (!CSS.supports('selector(:open)')) return;
  let isTold = false;
  for (const type of [...GESTURES, 'keypress', 'click']) {
    window.addEventListener(
      type,
      (event) => {
        // A page could have the pop-up of an open field shown without end.
        if (!event.isTrusted) return;
        if (GESTURES.includes(type)) isTold = false;
        const [target] = event.composedPath();
        // When the event is over, and with it what the browser or the page does at it.
        setTimeout(() => {
          const found = isTold ? undefined : [target, ...document.querySelectorAll(OPEN)].find(isPicked);
          if (!found) return;
          isTold = true;
          field = found;
          tell(describe(found));
        });
      },
      true,
    );
  }
}

export function choose({ event, value }: PickerChoice): void {
  // The first of the two events brings the value; what the page then makes of it stays.
  if (event === 'input' && field instanceof HTMLSelectElement) {
    const option = offered[Number(value)];
    if (option && Array.from(field.options).includes(option)) option.selected = true;
    else field = undefined;
  } else if (event === 'input' && field) field.value = value;
  field?.dispatchEvent(new Event(event, { bubbles: true, composed: event === 'input' }));
}
