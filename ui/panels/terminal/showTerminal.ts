// Connects a terminal of the main process to a widget on screen. Output goes directly from the event into the widget,
// because a program can print faster than React could render.
import type { Terminal } from '@xterm/xterm';
import type { PermissionMode } from '@/shared/types/session';
import { followSizeMarks } from '@/shared/utils/sizeMarks';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { usePtyStore } from '@/ui/foundation/stores/ptyStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { showToast } from '@/ui/foundation/toast';
import { registerTerminalForE2e } from './registerTerminalForE2e';
import { altArrowKeyHandler, copyKeyHandler, leaveKeyHandler } from './terminalKeys';
import type { TerminalLifecycle } from './terminalLifecycle';
import { buildTerminalTheme } from './terminalTheme';

/**
 * After this many characters the main process is notified of what the widget has drawn, even if there is more to draw.
 */
const DRAWN_REPORT_CHARS = 32 * 1024;
/** Clears the screen and the scrollback, after everything before it has been drawn. */
const RESET = '\x1bc';
/** Turns off reports that a killed program has left on. Otherwise the widget would send every movement of the mouse. */
const MOUSE_AND_FOCUS_REPORTS_OFF = '\x1b[?1003;1004l';

/**
 * How long the size must stay the same before the program is told. A shell draws its prompt again for each size, and
 * erases other output if the next size arrives before it has finished.
 */
const RESIZE_PAUSE_MS = 100;

/** The first visible line of each terminal that the user had scrolled up when it was last shown, by `ptyKey`. */
const readLines = new Map<string, number>();

export interface TerminalView {
  container: HTMLElement;
  sessionId: string;
  ptyKey: string;
  lifecycle: TerminalLifecycle;
  /** Used if the agent's interface has to be started. */
  agent: { model?: string; permissionMode?: PermissionMode };
  onReady(terminal: Terminal): void;
  /** Called with null when the terminal is started again. */
  onError(message: string | null): void;
  /** Called when the user has clicked a link in the output. */
  onLink(url: string): void;
  /** Called when the user wants to leave the terminal with the keyboard. */
  onLeave(): void;
}

/**
 * Shows the terminal until the signal is aborted. The terminal itself continues to run, and its next view shows what it
 * has printed.
 */
export async function showTerminal(view: TerminalView, signal: AbortSignal): Promise<void> {
  const { container } = view;
  let fit: (() => void) | undefined;
  let pause: ReturnType<typeof setTimeout>;
  // Wait until the terminal is visible. Otherwise its program would start with a wrong size.
  await new Promise<void>((resolve) => {
    const observer = new ResizeObserver(([entry]) => {
      clearTimeout(pause);
      const { width, height } = entry!.contentRect;
      if (width === 0 || height === 0) return;
      resolve();
      pause = setTimeout(() => fit?.(), RESIZE_PAUSE_MS);
    });
    observer.observe(container);
    signal.addEventListener('abort', () => {
      clearTimeout(pause);
      observer.disconnect();
    });
  });
  try {
    // The widget measures characters only once. If the font is loaded later, all characters would be in the wrong
    // place.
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
    signal.addEventListener('abort', () => {
      const { viewportY, baseY } = widget.terminal.buffer.active;
      if (viewportY < baseY) readLines.set(view.ptyKey, viewportY);
      else readLines.delete(view.ptyKey);
      widget.terminal.dispose();
    });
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
  const hasEnded = () => ptyKey in usePtyStore.getState().sessions;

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

  /**
   * Replaces the widget's content. Input is disabled until that is done. Otherwise the widget would answer old queries
   * of programs again, and the answers would be typed at the prompt.
   */
  const replay = (text: string): void => {
    let restoreSize = () => {};
    terminal.write('', () => {
      // The widget draws the text in one step. Input is disabled only within this step, so that nothing typed is lost.
      const reset = terminal.parser.registerEscHandler({ final: 'c' }, () => {
        reset.dispose();
        terminal.options.disableStdin = true;
        restoreSize = followSizeMarks(terminal);
        return false;
      });
    });
    terminal.write(RESET + text, () => {
      // Right after its size has changed, the widget would scroll to a wrong line.
      const readLine = readLines.get(ptyKey);
      if (readLine !== undefined) terminal.scrollToLine(readLine);
      restoreSize();
      terminal.options.disableStdin = false;
      if (hasEnded()) terminal.write(MOUSE_AND_FOCUS_REPORTS_OFF);
    });
  };

  const start = async (how: 'connect' | 'reconnect'): Promise<void> => {
    clear(ptyKey);
    onError(null);
    try {
      const text = await lifecycle[how]({ cols: terminal.cols, rows: terminal.rows, ...view.agent }, signal);
      if (signal.aborted) return;
      if (text) replay(text);
      // The size may have changed during the start, and a terminal that was already running has the size of its last
      // view.
      lifecycle.resize(terminal);
    } catch (error) {
      const isCli = lifecycle.kind === 'cli';
      if (isCli) console.error('[TerminalTab] ptyCreateCli failed:', loggableError(error));
      if (!signal.aborted) onError(`${isCli ? 'Failed to start CLI terminal. ' : ''}${errorMessage(error)}`);
    }
  };

  const writeToPty = (data: string): void => {
    if (hasEnded()) {
      terminal.write(RESET);
      void start('reconnect');
    }
    lifecycle.write(data);
  };

  const unsubscribe = ipc.onMessage((event) => {
    if (!('ptyKey' in event) || event.ptyKey !== ptyKey) return;
    if (event.type === 'ptyExit') {
      // The program's last output is drawn first.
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
  terminal.onResize((size) => {
    // A replay changes the size only for a moment.
    if (!terminal.options.disableStdin) lifecycle.resize(size);
  });
  registerTerminalForE2e(ptyKey, terminal, signal);

  ipc.terminalDrawn(sessionId, ptyKey, 0);
  void start('connect');
}
