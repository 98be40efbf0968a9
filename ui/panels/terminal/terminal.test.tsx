import { Terminal } from '@xterm/xterm';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import { cliPtyKey, terminalPtyKey } from '@/shared/utils/ptyKeys';
import { sizeMark } from '@/shared/utils/sizeMarks';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import '@/ui/foundation/kit/returnFocus';
import { TerminalTab, type TerminalTabProps } from './TerminalTab';
import { altArrowKeyHandler } from './terminalKeys';
import { createTerminalLifecycle } from './terminalLifecycle';

const SESSION = 'session';
const SHELL = terminalPtyKey(SESSION, 'terminal-1');
const AGENT = cliPtyKey(SESSION);
const SIZE = { cols: 80, rows: 24 };

// The real emulator. It needs no screen to store text and to answer queries.
let terminal: Terminal;
const fit = vi.hoisted(() => vi.fn());
vi.mock('./terminalWidget', () => ({
  createTerminalWidget: () => {
    terminal = new Terminal(SIZE);
    return { terminal, fit };
  },
}));

let calls: ReturnType<typeof stubBridge>;
let answers: Record<string, (...args: never[]) => unknown>;
let emit: (event: MainEvent) => void;
let setWidth: (width: number) => void;
beforeEach(() => {
  answers = { ptyList: () => [], ptyGetBuffer: () => '' };
  calls = stubBridge(answers);
  const listeners = new Set<(event: MainEvent) => void>();
  const bridge = globalThis.vexel;
  globalThis.vexel = new Proxy(bridge, {
    get: (target, name) =>
      name === 'onMessage'
        ? (listener: (event: MainEvent) => void) => {
            listeners.add(listener);
            return () => void listeners.delete(listener);
          }
        : Reflect.get(target, name),
  });
  emit = (event) => act(() => listeners.forEach((listener) => listener(event)));
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(callback: (entries: { contentRect: object }[]) => void) {
        setWidth = (width) => callback([{ contentRect: { width, height: 480 } }]);
      }
      observe = () => setWidth(640);
      disconnect() {}
    },
  );
  Object.assign(document, { fonts: { load: async () => [] } });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const called = (name: string) => calls.filter((call) => call[0] === name).map(([, ...args]) => args);
const typed = () => called('terminalWrite').map(([, , input]) => input);
const drawnText = () => {
  const { active } = terminal.buffer;
  return Array.from({ length: active.length }, (_, row) => active.getLine(row)!.translateToString(true))
    .join('\n')
    .trimEnd();
};
const show = async (props: Partial<TerminalTabProps> = {}) => {
  const view = render(<TerminalTab sessionId={SESSION} ptyKey={SHELL} {...props} />);
  await waitFor(() => expect(called('terminalDrawn')).not.toEqual([]));
  return view;
};

it('sends what was typed while a shell was opening, in order, and drops it if that fails', async () => {
  const openings: { resolve(): void; reject(error: Error): void }[] = [];
  answers.terminalOpen = () => new Promise<void>((resolve, reject) => openings.push({ resolve, reject }));
  const steps: string[] = [];
  const shell = createTerminalLifecycle(SESSION, SHELL, 'local', async () => void steps.push('tabs written'));
  const { signal } = new AbortController();

  const first = shell.connect(SIZE, signal);
  shell.write('lost');
  await expect.poll(() => openings).toHaveLength(1);
  expect(steps).toEqual(['tabs written']);
  openings[0]!.reject(new Error('No such folder.'));
  await expect(first).rejects.toThrow('No such folder.');

  const second = shell.reconnect(SIZE, signal);
  for (const input of ['l', 's', '\r']) shell.write(input);
  await expect.poll(() => openings).toHaveLength(2);
  openings[1]!.resolve();
  await second;
  shell.write('next');
  expect(typed()).toEqual(['l', 's', '\r', 'next']);
});

it("starts the agent's interface unless it is already running", async () => {
  const agent = createTerminalLifecycle(SESSION, AGENT, 'local');
  const { signal } = new AbortController();
  await agent.connect(SIZE, signal);
  expect(called('ptyCreateCli')).toEqual([[SESSION, SIZE]]);

  answers.ptyList = () => [AGENT];
  answers.ptyGetBuffer = () => 'so far';
  expect(await agent.connect(SIZE, signal)).toBe('so far');
  expect(called('ptyCreateCli')).toHaveLength(1);
});

it('replaces its content with a replay without answering queries, and reports only other output as drawn', async () => {
  const { unmount } = await show();
  const question = '\x1b[c';
  emit({ type: 'terminalData', ptyKey: SHELL, data: `one${question}` });
  await waitFor(() => expect(drawnText()).toBe('one'));
  // After user input, the emulator handles the next output at once and the rest later.
  act(() => terminal.input('a'));
  // In a terminal with four columns, the second word replaces only the end of the first line.
  const data = `${sizeMark('key', 4, 24)}one 1/2\rtwo\r\n${question}`;
  emit({ type: 'terminalData', ptyKey: SHELL, data, replay: true });
  act(() => terminal.input('b'));
  emit({ type: 'terminalData', ptyKey: SHELL, data: 'three' });
  emit({ type: 'terminalData', ptyKey: terminalPtyKey(SESSION, 'terminal-2'), data: 'another' });
  await waitFor(() => expect(drawnText()).toBe('one two\nthree'));
  expect(called('terminalResize')).toEqual([[SESSION, SHELL, SIZE.cols, SIZE.rows]]);
  expect(typed()).toEqual(['\x1b[?1;2c', 'a', 'b']);
  unmount();
  const reports = called('terminalDrawn').map(([, , count]) => count as number | null);
  expect([reports[0], reports.at(-1)]).toEqual([0, null]);
  expect(reports.reduce<number>((sum, count) => sum + (count ?? 0), 0)).toBe(`one${question}three`.length);
});

it('changes its size once after a drag, and not while it is hidden', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true, toFake: ['setTimeout', 'clearTimeout'] });
  await show();
  const fitsAfter = (...widths: number[]) => {
    fit.mockClear();
    widths.forEach(setWidth);
    vi.runAllTimers();
    return fit.mock.calls.length;
  };
  expect([fitsAfter(600, 500, 550), fitsAfter(20, 0)]).toEqual([1, 0]);
});

it('says that the program has ended, after its last output, and starts a new one on the next key press', async () => {
  answers.ptyList = () => [AGENT];
  answers.ptyGetBuffer = () => {
    emit({ type: 'ptyExit', ptyKey: AGENT, exitCode: 0 });
    return '\x1b[?1003;1004hBye';
  };
  await show({ ptyKey: AGENT, defaultModel: 'auto' });
  await screen.findByText('process exited — type to restart');
  await waitFor(() => expect(drawnText()).toBe('Bye'));
  // Otherwise, a movement of the mouse would start the program again.
  await waitFor(() => expect(terminal.modes).toMatchObject({ mouseTrackingMode: 'none', sendFocusMode: false }));
  act(() => terminal.input('x'));
  await waitFor(() => expect(screen.queryByTestId('terminal-exited-badge')).toBeNull());
  expect([called('ptyCreateCli'), typed()]).toEqual([[[SESSION, { ...SIZE, model: 'auto' }]], ['x']]);
  await waitFor(() => expect(drawnText()).toBe(''));
});

it('waits for the folder, says why a shell did not start, and tries again', async () => {
  answers.terminalOpen = () => {
    throw new Error('No such folder.');
  };
  render(<TerminalTab sessionId={SESSION} ptyKey={SHELL} waitsForFolder />);
  screen.getByText('Waiting for cwd…');
  expect(called('terminalOpen')).toEqual([]);
  fireEvent.click(screen.getByRole('button', { name: 'Start anyway' }));
  expect((await screen.findByRole('alert')).textContent).toMatch('No such folder.');
  answers.terminalOpen = () => {};
  fireEvent.click(screen.getByRole('button', { name: 'Retry' }));
  await waitFor(() => expect(called('terminalOpen')).toHaveLength(2));
  expect(screen.queryByRole('alert')).toBeNull();
});

it('sends what was typed before the terminal was ready, even if the user has just left the composer', async () => {
  const { rerender } = render(<textarea key="composer" />);
  screen.getByRole('textbox').focus();
  fireEvent.pointerDown(document.body);
  rerender(
    <>
      <textarea key="composer" />
      <TerminalTab sessionId={SESSION} ptyKey={SHELL} picked={{}} />
    </>,
  );
  for (const key of ['l', 'x', 'Backspace', 'Shift', 's', 'Enter']) fireEvent.keyDown(document.activeElement!, { key });
  await waitFor(() => expect(typed()).toEqual(['lx\x7fs\r']));
});

it("focuses the agent's interface if nothing has the focus, but not a shell beside the conversation", async () => {
  const focus = vi.spyOn(Terminal.prototype, 'focus');
  await show();
  await show({ ptyKey: AGENT });
  await waitFor(() => expect(focus.mock.contexts).toEqual([terminal]));
});

it('jumps over words with Alt and an arrow', () => {
  const written: string[] = [];
  const handle = altArrowKeyHandler((data) => written.push(data));
  const press = (key: string, modifiers: KeyboardEventInit = {}) =>
    handle(new KeyboardEvent('keydown', { key, altKey: true, ...modifiers }));
  expect([press('ArrowLeft'), press('ArrowRight'), press('ArrowLeft', { shiftKey: true }), press('b')]).toEqual([
    false,
    false,
    true,
    true,
  ]);
  expect(written).toEqual(['\x1bb', '\x1bf']);
});
