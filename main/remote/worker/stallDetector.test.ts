import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createStallDetector } from './stallDetector';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const PROMPT = { id: 1, method: 'session/prompt' };
const UPDATE = { method: 'session/update' };
const QUESTION = { id: 1, method: 'session/request_permission' };
const ANSWER = { id: 1, result: {} };

/** Each step is an outgoing or incoming message, followed by a pause of 70 seconds. */
it.each<[string, ['out' | 'in', object][], number]>([
  [
    'a request without any incoming message',
    [
      ['out', PROMPT],
      ['out', UPDATE],
    ],
    1,
  ],
  [
    'a request with updates',
    [
      ['out', PROMPT],
      ['in', UPDATE],
      ['in', UPDATE],
    ],
    0,
  ],
  [
    'an answered request',
    [
      ['out', PROMPT],
      ['in', ANSWER],
      ['out', UPDATE],
    ],
    0,
  ],
  [
    'a question to the user',
    [
      ['out', PROMPT],
      ['in', QUESTION],
      ['out', UPDATE],
      ['out', UPDATE],
    ],
    0,
  ],
  [
    'silence after the answer to a question',
    [
      ['out', PROMPT],
      ['in', QUESTION],
      ['out', ANSWER],
      ['out', UPDATE],
    ],
    1,
  ],
  [
    'silence without a request',
    [
      ['out', UPDATE],
      ['in', UPDATE],
      ['out', UPDATE],
    ],
    0,
  ],
])('%s', (_name, steps, stalls) => {
  const onStall = vi.fn();
  const detector = createStallDetector(onStall);
  for (const [direction, message] of steps) {
    if (direction === 'out') detector.outbound(message);
    else detector.inbound(message);
    vi.advanceTimersByTime(70_000);
  }
  expect(onStall).toHaveBeenCalledTimes(stalls);
  detector.dispose();
  expect(vi.getTimerCount()).toBe(0);
});
