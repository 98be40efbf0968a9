import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { FIRST_PAUSE_MS, LONGEST_PAUSE_MS, RemoteTurn } from './remoteTurn';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('ends when the agent says so, however long it is silent', async () => {
  const isOver = vi.fn(async () => false);
  const onOver = vi.fn();
  const onToolCall = vi.fn();
  const turn = new RemoteTurn(isOver, onOver);
  const stream = turn.follow({ onToolCall });
  turn.history.onToolCall?.('done', { name: 'read', status: 'pending' });
  turn.history.onToolCall?.('build', { name: 'bash', args: { command: 'make' }, status: 'pending' });
  turn.history.onToolCallUpdate?.('done', { status: 'completed' });
  turn.resume(stream);
  expect(onToolCall.mock.calls).toEqual([['build', { name: 'bash', args: { command: 'make' }, status: 'pending' }]]);

  await vi.advanceTimersByTimeAsync(10 * LONGEST_PAUSE_MS);
  expect(isOver.mock.calls.length).toBeLessThan(20);
  expect(onOver).not.toHaveBeenCalled();

  isOver.mockClear().mockResolvedValue(true);
  stream.onToken?.('So', 'm');
  await vi.advanceTimersByTimeAsync(FIRST_PAUSE_MS - 1);
  stream.onToken?.(' it is', 'm');
  await vi.advanceTimersByTimeAsync(FIRST_PAUSE_MS - 1);
  expect(isOver).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(onOver).toHaveBeenCalledOnce();

  // The agent isn't asked while it only runs a command in the background.
  stream.onToolCallUpdate?.('server', { content: 'listening' });
  await vi.advanceTimersByTimeAsync(LONGEST_PAUSE_MS);
  expect(isOver).toHaveBeenCalledOnce();
});
