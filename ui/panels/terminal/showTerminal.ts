// Joins a terminal of the main process to a widget on screen. Output goes from the event straight into the widget: a
// program can print faster than anything could be drawn anew.
import type { Terminal } from '@xterm/xterm';
import type { PermissionMode } from '@/shared/types/session';
import { errorMessage, withoutWords } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { usePtyStore } from '@/ui/foundation/stores/ptyStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { showToast } from '@/ui/foundation/toast';
import { registerTerminalForE2e } from './registerTerminalForE2e';
import { altArrowKeyHandler, copyKeyHandler, leaveKeyHandler } from './terminalKeys';
import type { TerminalLifecycle } from './terminalLifecycle';
import { buildTerminalTheme } from './terminalTheme';

/** Characters after which the main process hears how far the widget has come, however much is still to be drawn. */
const DRAWN_REPORT_CHARS = 32 * 1024;
/** Clears the screen and all that was scrolled away, in its turn among what is still to be drawn. */
const RESET = '\x1bc';
/** What a program leaves behind that ends without a word: the widget would tell of every move of the mouse. */
const MOUSE_AND_FOCUS_REPORTS_OFF = '\x1b[?1003;1004l';

export interface TerminalView {
  container: HTMLElement;
  sessionId: string;
  ptyKey: string;
  lifecycle: TerminalLifecycle;
  /** For an agent's interface that begins here. */
  agent: { model?: string; permissionMode?: PermissionMode };
  onReady(terminal: Terminal): void;
  /** Null when the terminal is tried again. */
  onError(message: string | null): void;
  /** A link in what it printed was clicked. */
  onLink(url: string): void;
  /** The user asks to get out of the terminal by the keyboard. */
  onLeave(): void;
}

/** Calls back whenever the element has another size that can be seen: one that is hidden keeps the last. */
function onVisibleSize(element: HTMLElement, signal: AbortSignal, callback: () => void): void {
  const observer = new ResizeObserver(([entry]) => {
    const { width, height } = entry!.contentRect;
    if (width > 0 && height > 0) callback();
  });
  observer.observe(element);
  signal.addEventListener('abort', () => observer.disconnect());
}

/** Until the signal is aborted. The terminal itself goes on then, and the next view of it takes up what it has printed. */
export async function showTerminal(view: TerminalView, signal: AbortSignal): Promise<void> {
  const { container } = view;
  let fit: (() => void) | undefined;
  // A terminal that opened out of sight would tell its program a size that it never has.
  await new Promise<void>((resolve) =>
    onVisibleSize(container, signal, () => {
      resolve();
      fit?.();
    }),
  );
  try {
    // Characters are measured once. Where the font came later, they would all stand in the wrong place.
    const [{ createTerminalWidget }] = await Promise.all([
      import('./terminalWidget'),
      document.fonts.load('13px "Geist Mono Variable"'),
    ]);
    if (signal.aborted) return;
    const widget = createTerminalWidget(
      container,
      buildTerminalTheme(useUiStore.getState().resolvedTheme),
      view.onLink,
    );
    signal.addEventListener('abort', () => widget.terminal.dispose());
    ({ fit } = widget);
    fit();
    connectTerminal(widget.terminal, view, signal);
    view.onReady(widget.terminal);
  } catch (error) {
    if (!signal.aborted) view.onError(errorMessage(error));
  }
}

function connectTerminal(terminal: Terminal, view: TerminalView, signal: AbortSignal): void {
  const { container, sessionId, ptyKey, lifecycle, onError } = view;
  const { clear, applyEvent } = usePtyStore.getState();

  let drawn = 0;
  let waiting = 0;
  const draw = (data: string): void => {
    waiting++;
    terminal.write(data, () => {
      waiting--;
      drawn += data.length;
      if (signal.aborted || (waiting > 0 && drawn < DRAWN_REPORT_CHARS)) return;
      ipc.terminalDrawn(sessionId, ptyKey, drawn);
      drawn = 0;
    });
  };

  /** In place of what the widget holds. Its answers to what programs once asked must not be typed at the prompt. */
  const replay = (text: string): void => {
    terminal.write('', () => (terminal.options.disableStdin = true));
    terminal.write(RESET + text, () => (terminal.options.disableStdin = false));
  };

  const start = async (how: 'connect' | 'reconnect'): Promise<void> => {
    clear(ptyKey);
    onError(null);
    try {
      const text = await lifecycle[how]({ cols: terminal.cols, rows: terminal.rows, ...view.agent }, signal);
      if (signal.aborted) return;
      if (text) replay(text);
      // The size may have changed meanwhile, and one that ran already has that of its last view.
      lifecycle.resize(terminal);
    } catch (error) {
      const isCli = lifecycle.kind === 'cli';
      if (isCli) console.error('[TerminalTab] ptyCreateCli failed:', withoutWords(error));
      if (!signal.aborted) onError(`${isCli ? 'Failed to start CLI terminal. ' : ''}${errorMessage(error)}`);
    }
  };

  const writeToPty = (data: string): void => {
    if (ptyKey in usePtyStore.getState().sessions) {
      terminal.write(RESET);
      void start('reconnect');
    }
    lifecycle.write(data);
  };

  const unsubscribe = ipc.onMessage((event) => {
    if (!('ptyKey' in event) || event.ptyKey !== ptyKey) return;
    if (event.type === 'ptyExit') {
      // Its last words come first.
      terminal.write(MOUSE_AND_FOCUS_REPORTS_OFF, () => !signal.aborted && applyEvent(event));
    } else if (event.type === lifecycle.dataEventType) {
      if ('replay' in event && event.replay) replay(event.data);
      else if (event.data) draw(event.data);
    }
  });
  signal.addEventListener('abort', () => {
    unsubscribe();
    ipc.terminalDrawn(sessionId, ptyKey, null);
  });

  const followTheme = useUiStore.subscribe(({ resolvedTheme }, before) => {
    if (resolvedTheme !== before.resolvedTheme) terminal.options.theme = buildTerminalTheme(resolvedTheme);
  });
  signal.addEventListener('abort', followTheme);

  const markAlternateScreen = () =>
    container.classList.toggle('terminal-alt-screen', terminal.buffer.active.type === 'alternate');
  markAlternateScreen();
  terminal.buffer.onBufferChange(markAlternateScreen);

  const copySelection = () => {
    if (!terminal.hasSelection()) return;
    navigator.clipboard.writeText(terminal.getSelection()).catch(() => showToast('error', 'Copy failed'));
  };
  const keyHandlers = [altArrowKeyHandler(writeToPty), copyKeyHandler(copySelection), leaveKeyHandler(view.onLeave)];
  terminal.attachCustomKeyEventHandler((event) => keyHandlers.every((handle) => handle(event)));
  terminal.onData(writeToPty);
  terminal.onResize((size) => lifecycle.resize(size));
  registerTerminalForE2e(ptyKey, terminal, signal);

  ipc.terminalDrawn(sessionId, ptyKey, 0);
  void start('connect');
}
