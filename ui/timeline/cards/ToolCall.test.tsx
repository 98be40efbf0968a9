import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { loaded, testSession } from '@/ui/foundation/session/testing/testSession';
import { ToolCall } from './ToolCall';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

it('collapses a command when it ends, unless the user is reading its output', () => {
  const test = testSession();
  test.actions.setActiveSession(test.id);
  const emit: typeof test.emit = (...events) => act(() => test.emit(...events));
  emit(loaded([], { cwd: '/work' }));
  for (const toolCallId of ['seen', 'read']) {
    emit({ type: 'toolCall', toolCallId, name: 'bash', args: { command: 'make' } });
    emit({ type: 'toolCallUpdate', toolCallId, status: 'in_progress', content: `${toolCallId}: error` });
  }
  const onUserExpand = vi.fn();
  render(
    <ModeSessionProvider value={{ store: test.store, scope: 'chat' }}>
      <ToolCall toolCallId="seen" />
      <ToolCall toolCallId="read" onUserExpand={onUserExpand} />
    </ModeSessionProvider>,
  );
  // The wheel scrolls the conversation, because this output is short.
  fireEvent.wheel(screen.getByText('seen: error'), { deltaY: -100 });
  const output = screen.getByText('read: error').closest('pre')!;
  output.scrollTop = 100;
  fireEvent.scroll(output);
  fireEvent.wheel(output, { deltaY: 100 });
  expect(onUserExpand).not.toHaveBeenCalled();
  fireEvent.wheel(output, { deltaY: -100 });
  expect(onUserExpand).toHaveBeenCalledOnce();

  for (const toolCallId of ['seen', 'read'])
    emit({ type: 'toolCallResult', toolCallId, success: false, content: `${toolCallId}: error` });
  act(() => void vi.advanceTimersByTime(2000));
  expect(screen.getAllByRole('button').map((header) => header.getAttribute('aria-expanded'))).toEqual([
    'false',
    'true',
  ]);
});

it('follows an output that keeps its length because it loses its beginning', () => {
  const test = testSession();
  test.actions.setActiveSession(test.id);
  const print = (content: string) =>
    act(() => test.emit({ type: 'toolCallUpdate', toolCallId: 'build', status: 'in_progress', content }));
  test.emit(loaded([], { cwd: '/work' }), { type: 'toolCall', toolCallId: 'build', name: 'bash', args: {} });
  print('1 2');
  render(
    <ModeSessionProvider value={{ store: test.store, scope: 'chat' }}>
      <ToolCall toolCallId="build" />
    </ModeSessionProvider>,
  );
  const output = screen.getByText('1 2').closest('pre')!;
  vi.spyOn(output, 'scrollHeight', 'get').mockReturnValue(500);
  print('2 3');
  expect(output.scrollTop).toBe(500);
});

it('shows a long response that curl has printed between two states of its progress bar', () => {
  const test = testSession();
  test.actions.setActiveSession(test.id);
  const response = JSON.stringify(Array.from({ length: 100 }, (_, id) => ({ id })));
  const content = `\r  0 --:--:-- 0\r  0 --:--:-- 0${response}\r 50 --:--:-- 9\r100 --:--:-- 9\n`;
  test.emit(
    loaded([], { cwd: '/work' }),
    { type: 'toolCall', toolCallId: 'curl', name: 'bash', args: {} },
    { type: 'toolCallUpdate', toolCallId: 'curl', status: 'in_progress', content },
  );
  const { container } = render(
    <ModeSessionProvider value={{ store: test.store, scope: 'chat' }}>
      <ToolCall toolCallId="curl" />
    </ModeSessionProvider>,
  );
  expect(container.querySelector('pre')!.textContent).toBe(`  0 --:--:-- 0${response}\n100 --:--:-- 9\n`);
});
