import { fireEvent } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { createTerminalWidget } from './terminalWidget';

it('pastes no control characters, which could end the paste and run the text', () => {
  stubBridge();
  const { terminal } = createTerminalWidget(document.body, {}, () => {});
  const typed: string[] = [];
  terminal.onData((data) => typed.push(data));
  const getData = () => 'ls\x1b[201~\x9b201~\ta\nb\r\nc\rd\x7f\x03';
  fireEvent.paste(terminal.textarea!, { clipboardData: { getData } });
  expect(typed).toEqual(['ls[201~201~\ta\rb\rc\rd']);
  terminal.dispose();
});

it('opens a link with the left mouse button, but not when the user has selected text', async () => {
  const opened: string[] = [];
  const { terminal } = createTerminalWidget(document.body, {}, (url) => opened.push(url));
  const release = (button: number, url: string) =>
    terminal.options.linkHandler!.activate(new MouseEvent('mouseup', { button }), url, undefined!);
  await new Promise<void>((resolve) => terminal.write('text', resolve));
  release(2, 'right');
  release(0, 'left');
  terminal.select(0, 0, 2);
  release(0, 'selected');
  expect(opened).toEqual(['left']);
  terminal.dispose();
});

it('scrolls a low window to the cursor when the user types', () => {
  const { terminal } = createTerminalWidget(document.body, {}, () => {});
  const scrolled = vi.spyOn(terminal.textarea!, 'scrollIntoView');
  fireEvent.keyDown(terminal.textarea!, { key: 'a', keyCode: 65 });
  expect(scrolled).toHaveBeenCalledWith({ block: 'nearest' });
  terminal.dispose();
});

it('gives emoji the same width as shells do', async () => {
  const { terminal } = createTerminalWidget(document.body, {}, () => {});
  const widths: Record<string, number> = {
    a: 1,
    漢: 2,
    '😀': 2,
    '🫠': 2,
    '🇳🇱': 2,
    '❤️': 1,
    '👍🏽': 4,
    '👩‍👧': 4,
    'e\u0301': 1,
  };
  const measured: typeof widths = {};
  for (const text of Object.keys(widths)) {
    await new Promise<void>((resolve) => terminal.write(`\r${text}`, resolve));
    measured[text] = terminal.buffer.active.cursorX;
  }
  expect(measured).toEqual(widths);
  terminal.dispose();
});
