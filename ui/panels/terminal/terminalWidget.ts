// The terminal emulator with the application's settings. It is large, so nothing that the page loads on startup may
// import this file.
import '@xterm/xterm/css/xterm.css';
import './terminal.css';
import { FitAddon } from '@xterm/addon-fit';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { type IBufferNamespace, type ITheme, Terminal } from '@xterm/xterm';
import { EMULATOR_OPTIONS, widenEmoji } from '@/shared/utils/terminalEmulator';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { onScreenReader } from '../screenReader';
import { LEAVE_HINT } from './terminalKeys';

export interface TerminalWidget {
  terminal: Terminal;
  /** Gives the terminal as many rows and columns as fit into its container. */
  fit(): void;
}

const BLINK_MS = 500;
/** Ten seconds. The number is even, so that the cursor is visible at the end. */
const BLINKS = 20;

/**
 * The library's own blinking is an animation, for which the page draws sixty frames a second while nothing happens. So
 * terminal.css pauses that animation, and this function toggles the cursor until the user has been inactive for a
 * while.
 */
function blinkCursor(terminal: Terminal): void {
  const { classList } = terminal.element!;
  const input = terminal.textarea!;
  let timer: ReturnType<typeof setInterval> | undefined;
  const stop = () => {
    clearInterval(timer);
    classList.remove('cursor-blinked');
  };
  const begin = () => {
    stop();
    if (!classList.contains('focus')) return;
    let blinks = 0;
    timer = setInterval(() => {
      classList.toggle('cursor-blinked');
      if (++blinks === BLINKS) stop();
    }, BLINK_MS);
  };
  // Starts again after each movement, because the user has to find the cursor in its new place.
  terminal.onCursorMove(begin);
  terminal.onData(begin);
  input.addEventListener('focus', begin);
  input.addEventListener('blur', stop);
  terminal.loadAddon({ activate() {}, dispose: stop });
}

/** How long a program must be silent before its last output is announced. */
const PAUSE_MS = 1000;

/** The line with the cursor, which is usually the shell's prompt, and the one before it. Each may fill several rows. */
function lastLines({ active }: IBufferNamespace): string {
  let text = '';
  let lines = 0;
  for (let row = active.baseY + active.cursorY; row >= 0 && lines < 2; row--) {
    const line = active.getLine(row)!;
    text = line.translateToString(true) + text;
    if (line.isWrapped) continue;
    text = `\n${text}`;
    lines++;
  }
  return text.trim();
}

/**
 * Announces new output while the focus is in the terminal. The library's own live region would repeat earlier lines
 * each time, and would interrupt the user anywhere in the window.
 */
function provideSpeech(terminal: Terminal): void {
  terminal.options.screenReaderMode = true;
  const region = terminal.element!.querySelector('.live-region');
  // The terminal has been closed in the meantime.
  if (!region) return;
  // Not "off": an open dialog doesn't hide elements with this attribute from screen readers.
  region.removeAttribute('aria-live');
  const say = (output: string) => {
    if (output && terminal.element!.contains(document.activeElement)) announce(output);
  };

  // After 20 lines, the library skips all output until the user presses a key or leaves the terminal.
  let isSkipping = false;
  const endSkipping = () => void (isSkipping = false);
  terminal.onKey(endSkipping);
  terminal.textarea!.addEventListener('blur', endSkipping);
  let pause: ReturnType<typeof setTimeout>;
  terminal.onWriteParsed(() => {
    clearTimeout(pause);
    pause = setTimeout(() => isSkipping && say(lastLines(terminal.buffer)), PAUSE_MS);
  });

  const announceOutput = () => {
    const output = region.textContent.trim();
    region.textContent = '';
    if (output.includes(Terminal.strings.tooMuchOutput)) isSkipping = true;
    say(output);
  };
  new MutationObserver(announceOutput).observe(region, { childList: true });
}

/**
 * Removes control characters from pasted text. An escape sequence could end the shell's paste mode, and the rest of the
 * text would run without the user pressing Enter.
 */
function pasteOnlyText(terminal: Terminal): void {
  const onPaste = (event: ClipboardEvent) => {
    event.preventDefault();
    event.stopPropagation();
    terminal.paste(event.clipboardData!.getData('text/plain').replace(/[^\P{Control}\t\r\n]/gu, ''));
  };
  // The menu and the middle mouse button cause this event too. It must not reach the library's own listeners.
  terminal.element!.addEventListener('paste', onPaste, true);
}

export function createTerminalWidget(
  container: HTMLElement,
  theme: ITheme,
  onLink: (url: string) => void,
): TerminalWidget {
  // The library also calls this for the other mouse buttons, and after the user has selected a part of the link.
  const openLink = ({ button }: MouseEvent, url: string) => {
    if (button === 0 && !terminal.hasSelection()) onLink(url);
  };
  const terminal = new Terminal({
    fontFamily:
      '"Geist Mono Variable", "Geist Mono", Menlo, Monaco, Consolas, "Liberation Mono", "Courier New", monospace',
    fontSize: 13,
    cursorBlink: true,
    scrollback: 5000,
    ...EMULATOR_OPTIONS,
    theme,
    // Darkens or lightens text that would be hard to read, such as the light theme's yellow.
    minimumContrastRatio: 4.5,
    // By default, the library asks with a browser dialog before it opens a program's links.
    linkHandler: { activate: openLink },
  });
  const fitting = new FitAddon();
  terminal.loadAddon(fitting);
  widenEmoji(terminal.unicode);
  terminal.loadAddon(new WebLinksAddon(openLink));
  terminal.open(container);
  blinkCursor(terminal);
  pasteOnlyText(terminal);
  onScreenReader(terminal.element!, () => provideSpeech(terminal));
  const input = terminal.textarea!;
  // The Tab key stops at the element around the terminal, because inside the terminal it belongs to the shell.
  input.tabIndex = -1;
  input.ariaDescription = LEAVE_HINT;
  // A window that is lower than the application's screen scrolls. The field is always where the cursor is.
  terminal.onKey(() => input.scrollIntoView({ block: 'nearest' }));
  // The window's context menu offers "Paste" only for a text field, and "Select all" only if the field isn't empty. The
  // listener is on the terminal's element, because the container may contain another terminal later.
  terminal.element!.addEventListener('contextmenu', (event) => {
    if (event.target === input) {
      input.value ||= ' ';
      return;
    }
    event.preventDefault();
    event.stopPropagation();
    input.dispatchEvent(new PointerEvent(event.type, event));
  });
  // "Select all" would select the text of the field, which isn't what the terminal shows.
  input.addEventListener('selectstart', (event) => {
    event.preventDefault();
    terminal.selectAll();
  });
  return {
    terminal,
    fit() {
      try {
        fitting.fit();
      } catch {
        // The next change of the size fits it again.
      }
    },
  };
}
