// Passes keys, input methods and the clipboard to the embedded view that has the focus. The application's page doesn't
// receive these events.
import { latinKey } from '@/shared/utils/latinKey';
import type { Clip, ViewInput } from '../../viewWire';
import { isMac } from '../input';
import { macCommands } from './macCommands';
import { modifiersOf } from './mouse';
import type { DrawnView } from './drawnView';

type KeyEvent = Record<string, unknown>;

/**
 * Whether the window's browser must handle the event: zooming, F11, and commands from a menu, which arrive without a
 * key.
 */
const isForWindow = (event: KeyboardEvent): boolean =>
  event.keyCode === 0 ||
  ((isMac ? event.metaKey : event.ctrlKey) && !event.altKey && ['+', '=', '-', '_', '0'].includes(event.key)) ||
  event.key === 'F11';

const isForInputMethod = ({ isComposing, keyCode, key }: KeyboardEvent): boolean =>
  isComposing || keyCode === 229 || key === 'Dead';

const isPasteKey = (event: KeyboardEvent): boolean =>
  ((isMac ? event.metaKey : event.ctrlKey) && !event.altKey && latinKey(event) === 'v') ||
  (!isMac && event.shiftKey && event.key === 'Insert');

function textOf(event: KeyboardEvent): string | undefined {
  if (event.key === 'Enter') return '\r';
  const writes = event.getModifierState('AltGraph') || !(event.ctrlKey || event.metaKey || (event.altKey && !isMac));
  return writes && [...event.key].length === 1 ? event.key : undefined;
}

function describe(event: KeyboardEvent): KeyEvent {
  const text = textOf(event);
  const down = text === undefined ? 'rawKeyDown' : 'keyDown';
  return {
    type: event.type === 'keyup' ? 'keyUp' : down,
    key: event.key,
    code: event.code,
    windowsVirtualKeyCode: event.keyCode,
    location: event.location,
    modifiers: event.getModifierState('AltGraph') ? 0 : modifiersOf(event),
    autoRepeat: event.repeat,
    isKeypad: event.location === KeyboardEvent.DOM_KEY_LOCATION_NUMPAD,
    ...(event.type === 'keydown' && { text, commands: isMac ? macCommands(event) : [] }),
  };
}

export function forwardKeys(
  find: (event: Event) => DrawnView | undefined,
  send: (view: DrawnView, input: ViewInput) => void,
): void {
  /** Handles events before the page, and hides them from it. */
  function own<Type extends keyof WindowEventMap>(
    types: Type[],
    handle?: (event: WindowEventMap[Type], view: DrawnView) => void,
  ): void {
    for (const type of types) {
      window.addEventListener(
        type,
        (event) => {
          const view = find(event);
          if (!view) return;
          handle?.(event, view);
          event.stopImmediatePropagation();
        },
        true,
      );
    }
  }

  /**
   * The key event that requested a paste. It is sent together with the clipboard's content, which arrives in a later
   * event.
   */
  let pasting: KeyEvent | undefined;
  /** The pressed keys, by their position on the keyboard. They must be released when the view loses the focus. */
  const held = new Map<string, KeyEvent>();

  own(['keydown', 'keyup'], (event, view) => {
    if (isForWindow(event) || isForInputMethod(event)) return;
    if (event.type === 'keydown' && isPasteKey(event)) {
      pasting = describe(event);
      return;
    }
    event.preventDefault();
    const described = describe(event);
    // Somebody who only reads a page scrolls with the space bar.
    if (described.text && event.key !== ' ') view.host.toggleAttribute('data-is-writing', event.key !== 'Enter');
    if (event.type === 'keydown') held.set(event.code, described);
    else held.delete(event.code);
    send(view, { type: 'key', event: described });
  });
  own(['paste'], (event, view) => {
    event.preventDefault();
    const clip: Clip = {};
    for (const type of ['text/plain', 'text/html']) {
      const text = event.clipboardData?.getData(type);
      if (text) clip[type] = text;
    }
    send(view, { type: 'paste', clip, event: pasting });
    pasting = undefined;
  });

  own(['compositionupdate'], ({ data }, view) => send(view, { type: 'compose', text: data }));
  own(['compositionend'], ({ data }, view) => {
    send(view, data ? { type: 'insert', text: data } : { type: 'compose', text: '' });
    view.field.value = '';
  });
  // Pass on text that arrives without a key event, e.g. from a character map.
  own(['input'], (event, view) => {
    const { isComposing, data } = event as InputEvent;
    if (isComposing) return;
    if (data) send(view, { type: 'insert', text: data });
    view.field.value = '';
  });
  own(['keypress', 'beforeinput', 'compositionstart', 'copy', 'cut']);

  for (const type of ['focus', 'blur'] as const) {
    window.addEventListener(
      type,
      (event) => {
        const view = find(event);
        if (!view) return;
        for (const { key, code, windowsVirtualKeyCode } of held.values())
          send(view, { type: 'key', event: { type: 'keyUp', key, code, windowsVirtualKeyCode } });
        held.clear();
        send(view, { type: 'focus', focused: type === 'focus' });
      },
      true,
    );
  }
}
