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
  const detector = createStallDetector(onStall, () => 0);
  detector.handshakeEnded();
  for (const [direction, message] of steps) {
    if (direction === 'out') detector.outbound(message);
    else detector.inbound(message);
    vi.advanceTimersByTime(70_000);
  }
  expect(onStall).toHaveBeenCalledTimes(stalls);
  detector.dispose();
  expect(vi.getTimerCount()).toBe(0);
});

it('expects an answer within 30 seconds during the handshake, unless a long message is arriving', () => {
  const onStall = vi.fn();
  let bytesReceived = 0;
  const detector = createStallDetector(onStall, () => bytesReceived);
  detector.outbound({ id: 1, method: 'session/load' });
  for (let seconds = 0; seconds < 300; seconds += 20) {
    vi.advanceTimersByTime(20_000);
    bytesReceived += 1000;
  }
  expect(onStall).not.toHaveBeenCalled();
  vi.advanceTimersByTime(60_000);
  expect(onStall).toHaveBeenCalledOnce();
});
