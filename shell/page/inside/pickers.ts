// Reports the pop-ups of fields: options, dates, times and colours. The view's browser opens them where nobody can see
// them, so the shell shows the same pop-up in the window.
import type { Picker, PickerChoice, PickerOption } from '../../viewWire';
import { toViewPoint } from './place';

type Field = HTMLSelectElement | HTMLInputElement;

const OPEN = ':is(select, input):open';
/** A pop-up opens with one of these events, or with the `keypress` or `click` that follows it. */
const GESTURES = ['mousedown', 'keydown'];

/** The styles of the field that are also applied to its pop-up. */
const STYLES = ['font', 'color', 'backgroundColor', 'colorScheme', 'direction'] as const;

/**
 * The maximum length of a list, because a longer one would block the window for seconds. To select another option, the
 * user can type its name while the list is closed.
 */
const MAX_OPTIONS = 5000;
const LABEL_LENGTH = 1000;

/** The field whose pop-up was opened last. */
let field: Field | undefined;
/** The options in that pop-up, even if the page changes its list in the meantime. */
let offered: HTMLOptionElement[] = [];

const isPicked = (element: EventTarget | undefined): element is Field =>
  (element instanceof HTMLSelectElement || element instanceof HTMLInputElement) &&
  element.matches(OPEN) &&
  // With `base-select`, the page itself draws the options.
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

/** Returns the options; if there are too many, those around the selected one. */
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
  let isReported = false;
  for (const type of [...GESTURES, 'keypress', 'click']) {
    window.addEventListener(
      type,
      (event) => {
        // Ignore events that the page has created. Otherwise, it could open pop-ups endlessly.
        if (!event.isTrusted) return;
        if (GESTURES.includes(type)) isReported = false;
        const [target] = event.composedPath();
        // Wait until the browser and the page have handled the event.
        setTimeout(() => {
          const found = isReported ? undefined : [target, ...document.querySelectorAll(OPEN)].find(isPicked);
          if (!found) return;
          isReported = true;
          field = found;
          tell(describe(found));
        });
      },
      true,
    );
  }
}

export function choose({ event, value }: PickerChoice): void {
  // Set the value only with the first event, `input`. The page may then correct it, and the second event, `change`,
  // must not undo that.
  if (event === 'input' && field instanceof HTMLSelectElement) {
    const option = offered[Number(value)];
    if (option && Array.from(field.options).includes(option)) option.selected = true;
    else field = undefined;
  } else if (event === 'input' && field) field.value = value;
  field?.dispatchEvent(new Event(event, { bubbles: true, composed: event === 'input' }));
}
