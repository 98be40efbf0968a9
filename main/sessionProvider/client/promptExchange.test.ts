import type { PromptResponse } from '@agentclientprotocol/sdk';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { StreamCallbacks } from '../types';
import { runSendMessageFlow } from './promptExchange';
import { StreamCallbackRouter } from './streamRouter';
import { LATE_UPDATES_MS, type TurnCompleteTracker } from './turnCompleteTracker';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Sends one prompt. The test decides when the response and the updates arrive. */
function sendPrompt(members: (keyof StreamCallbacks)[] = ['onToken']) {
  const streamRouter = new StreamCallbackRouter();
  const trackersBySession = new Map<string, TurnCompleteTracker>();
  const own: StreamCallbacks = { onToken: vi.fn() };
  streamRouter.attachSessionOwned('s', own);
  const events: unknown[][] = [];
  const report =
    (name: string) =>
    (...args: unknown[]) =>
      void events.push([name, ...args.filter((arg) => typeof arg === 'string')]);
  const callbacks: StreamCallbacks = {
    onDone: report('done'),
    onError: report('error'),
    onAuthRequired: report('auth'),
  };
  for (const member of members) callbacks[member] = vi.fn();
  let answer!: (response: PromptResponse) => void;
  let fail!: (error: unknown) => void;
  const prompt = () => new Promise<PromptResponse>((resolve, reject) => ([answer, fail] = [resolve, reject]));
  void runSendMessageFlow(
    { streamRouter, trackersBySession },
    { prompt },
    { sessionId: 's', contentBlocks: [], callbacks },
  );
  return {
    events,
    streamRouter,
    tracker: trackersBySession.get('s'),
    stop: (stopReason: PromptResponse['stopReason']) => answer({ stopReason }),
    fail: (error: unknown) => fail(error),
    update: () => streamRouter.lookup('s')?.onToken?.('x', 'm'),
    ownsStreamAgain: () => streamRouter.lookup('s') === own,
  };
}

const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);

it('ends a turn only when the response has arrived and the stream is quiet', async () => {
  const silent = sendPrompt();
  silent.stop('end_turn');
  await wait(499);
  expect(silent.events).toEqual([]);
  await wait(1);
  expect(silent.events).toEqual([['done', 'end_turn']]);
  expect(silent.ownsStreamAgain()).toBe(true);

  const trailing = sendPrompt();
  for (let i = 0; i < 20; i += 1) {
    trailing.update();
    if (i === 10) trailing.stop('end_turn');
    await wait(100);
  }
  await wait(399);
  expect(trailing.events).toEqual([]);
  await wait(1);
  expect(trailing.events).toHaveLength(1);

  const late = sendPrompt();
  late.update();
  await wait(700);
  late.stop('end_turn');
  await wait(0);
  expect(late.events).toHaveLength(1);
});

it('ends immediately after a refusal or cancellation, but keeps the stream for late updates', async () => {
  const refused = sendPrompt();
  refused.update();
  refused.stop('refusal');
  await wait(0);
  expect(refused.events).toEqual([
    ['error', 'Agent refused the request'],
    ['done', 'refusal'],
  ]);

  const cancelled = sendPrompt();
  cancelled.update();
  cancelled.stop('end_turn');
  await wait(100);
  cancelled.tracker!.dispose();
  await wait(0);
  expect(cancelled.events).toEqual([['done', 'end_turn']]);
  expect([refused.ownsStreamAgain(), cancelled.ownsStreamAgain()]).toEqual([false, false]);

  // This agent streams other work.
  const busy = sendPrompt();
  busy.fail({ code: -32600, message: 'session s already has a prompt in progress' });
  await wait(0);
  expect(busy.ownsStreamAgain()).toBe(true);

  // Updates that arrive later mean that the agent is working by itself.
  await wait(LATE_UPDATES_MS);
  expect([refused.ownsStreamAgain(), cancelled.ownsStreamAgain()]).toEqual([true, true]);
});

it('reports a connection that was lost while it waited for the stream to be quiet', async () => {
  const lost = sendPrompt();
  lost.update();
  lost.stop('end_turn');
  await wait(100);
  lost.streamRouter.clearAll();
  await wait(500);
  expect(lost.events).toEqual([['error', 'Connection lost']]);
});

it('ends with the response if nobody receives the stream', async () => {
  const command = sendPrompt([]);
  expect(command.tracker).toBeUndefined();
  command.stop('end_turn');
  await wait(0);
  expect(command.events).toEqual([['done', 'end_turn']]);
});

it.each([
  [
    { code: -32000, message: 'expired' },
    [
      ['auth', 'expired'],
      ['error', 'Authentication required', 'expired'],
    ],
  ],
  [
    { code: -32603, message: 'Failed to resolve API key' },
    [
      ['auth', 'Failed to resolve API key'],
      ['error', 'Authentication required', 'Failed to resolve API key'],
    ],
  ],
  [{ code: -32603, message: 'out of cheese' }, [['error', 'out of cheese']]],
  ['', [['error', 'Request failed']]],
])('reports the failed prompt %o correctly', async (error, events) => {
  const failed = sendPrompt();
  failed.fail(error);
  await wait(0);
  expect(failed.events).toEqual(events);
});
