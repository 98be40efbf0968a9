/*
 * Checks which events the hook lets through and how it changes them. Each test creates its own
 * hook, because the time of the last reported hang is kept inside it. Nothing here resets the
 * quitting state, so the last test checks the behaviour before markAppQuitting first.
 */
import type { ErrorEvent } from '@sentry/core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { markAppQuitting } from '../quitting';
import { blockEvent, createEventHook } from './reportRules';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const event = (more: object) => ({ type: undefined, ...more }) as ErrorEvent;

it('allows one report of a hanging page in ten minutes', () => {
  const hook = createEventHook();
  const blocked = () => event(blockEvent({ functionName: 'freeze', url: 'vexel://app/a.js', line: 3, column: 7 }));
  expect(hook(blocked())).not.toBeNull();
  // After 599,999 ms the report is still dropped. One more millisecond reaches the interval
  // exactly, which is enough, and the dropped report hasn't restarted the wait.
  vi.advanceTimersByTime(10 * 60_000 - 1);
  expect(hook(blocked())).toBeNull();
  expect(hook(event({ message: 'other' }))).not.toBeNull();
  vi.advanceTimersByTime(1);
  expect(hook(blocked())).not.toBeNull();
});

it('removes text from error messages that may quote the agent or a file', () => {
  const agentError = Object.assign(new Error('Cannot answer "marzipan"'), { code: -32603 });
  const error = new Error(`Failed to start: ${agentError.message}`, { cause: agentError });
  const values = [{ value: error.message }, { value: agentError.message }];
  // The hook follows the cause chain of originalException and replaces every value that equals one
  // of its messages.
  const reported = createEventHook()(event({ exception: { values } }), { originalException: error });
  expect(reported?.exception?.values).toEqual([{ value: 'Failed to start: code -32603' }, { value: 'code -32603' }]);
});

it('reports how a process ended, except for those that the shutdown kills', () => {
  const hook = createEventHook();
  const exit = (reason: string) => event({ message: `'page' process exited with '${reason}'`, tags: { a: 'b' } });
  expect(hook(exit('killed'))?.tags).toEqual({ a: 'b', appQuitting: 'false', openWindows: '0' });
  markAppQuitting();
  expect(hook(exit('killed'))).toBeNull();
  expect(hook(exit('crashed'))?.tags).toMatchObject({ appQuitting: 'true' });
});
