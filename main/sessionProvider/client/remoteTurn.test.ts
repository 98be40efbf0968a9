import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { REMOTE_TURN_QUIET_MS, RemoteTurn } from './remoteTurn';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('ends a turn when the agent is quiet and no tool call is running, including those in the history', () => {
  const turn = new RemoteTurn();
  const over = vi.fn();
  const onToolCall = vi.fn();
  const stream = turn.follow({ onToolCall }, over);
  turn.history.onToolCall?.('done', { name: 'read', status: 'pending' });
  turn.history.onToolCall?.('build', { name: 'bash', args: { command: 'make' }, status: 'pending' });
  turn.history.onToolCallUpdate?.('done', { status: 'completed' });
  turn.resume(stream);
  expect(onToolCall.mock.calls).toEqual([['build', { name: 'bash', args: { command: 'make' }, status: 'pending' }]]);

  vi.advanceTimersByTime(10 * REMOTE_TURN_QUIET_MS);
  expect(over).not.toHaveBeenCalled();
  stream.onToolCallUpdate?.('build', { status: 'failed' });
  vi.advanceTimersByTime(REMOTE_TURN_QUIET_MS - 1);
  stream.onToken?.('So', 'm');
  vi.advanceTimersByTime(REMOTE_TURN_QUIET_MS - 1);
  expect(over).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(over).toHaveBeenCalledOnce();
});
