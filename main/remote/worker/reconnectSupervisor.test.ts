import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { registerLogSink } from '@/main/core/logging';
import {
  RemoteSessionError,
  RemoteSessionLostError,
  RemoteSessionUnreachableError,
  RemoteWorkspaceSuspendedError,
} from '@/main/core/remoteSessionErrors';
import { ReconnectSupervisor, retryInitialDial, type SupervisedConnection } from './reconnectSupervisor';
import type { CloseRecord } from './workerStream';

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

const DROP: CloseRecord = { code: 1006, reason: '' };
const down = new RemoteSessionUnreachableError('down');

function connection() {
  let drop!: (close: CloseRecord) => void;
  const closed = new Promise<CloseRecord>((resolve) => {
    drop = resolve;
  });
  return { closed, drop, close: vi.fn() };
}

function supervised(connect: (isRequested: boolean) => Promise<SupervisedConnection>) {
  const dials: [attempt: number, second: number][] = [];
  const onOutage = vi.fn();
  const supervisor = new ReconnectSupervisor({
    connect(attempt, isRequested) {
      dials.push([attempt, Date.now() / 1000]);
      return connect(isRequested);
    },
    onOutage,
  });
  const first = connection();
  return { supervisor, first, dials, onOutage, outcome: supervisor.run(first, 2) };
}

describe('a connection', () => {
  it.each<[CloseRecord, string]>([
    [{ code: 1000, reason: '' }, 'the worker closed the connection (code 1000)'],
    [{ code: 4001, reason: 'bye' }, 'the worker closed the connection (code 4001: bye)'],
    [{ code: 4002, reason: '', error: new RemoteSessionError('taken') }, 'taken'],
  ])('that ends with %j is not restored', async (close, message) => {
    const { first, outcome, dials } = supervised(async () => connection());
    first.drop(close);
    expect(await outcome).toMatchObject({ kind: 'fatal', error: { message } });
    expect(dials).toEqual([]);
  });

  it('that drops is retried with increasing delays, which are reset after each success', async () => {
    const records: Record<string, unknown>[] = [];
    const unregister = registerLogSink((record) => records.push(record));
    const second = connection();
    let failures = 2;
    const { first, dials, outcome, supervisor } = supervised(async () => {
      if (failures-- > 0) throw down;
      return failures === -1 ? second : connection();
    });
    first.drop({ ...DROP, reason: 'words of the worker' });
    await vi.advanceTimersByTimeAsync(7000);
    second.drop(DROP);
    await vi.advanceTimersByTimeAsync(1000);
    expect(dials).toEqual([
      [3, 1],
      [4, 3],
      [5, 7],
      [6, 8],
    ]);
    supervisor.stop();
    expect(await outcome).toEqual({ kind: 'stopped' });
    unregister();
    expect(records.map(({ event, attempt }) => [event, attempt])).toEqual([
      ['close', undefined],
      ['supervisor-retry', 3],
      ['supervisor-retry', 4],
      ['supervisor-retry', 5],
      ['supervisor-redial-ok', 5],
      ['close', undefined],
      ['supervisor-retry', 6],
      ['supervisor-redial-ok', 6],
      ['supervisor-terminal', undefined],
    ]);
    expect(JSON.stringify(records)).not.toContain('words of the worker');
  });

  it('is retried for hours, but reported after five minutes, without the time during which the computer slept', async () => {
    let isDown = true;
    const { first, dials, onOutage, supervisor } = supervised(async () => {
      if (isDown) throw down;
      return connection();
    });
    first.drop(DROP);
    await vi.advanceTimersByTimeAsync(10_000);
    vi.setSystemTime(3_600_000);
    await vi.advanceTimersByTimeAsync(200_000);
    expect(onOutage).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(100_000);
    expect(onOutage).toHaveBeenCalledWith(down);
    await vi.advanceTimersByTimeAsync(3_600_000);
    isDown = false;
    const attempts = dials.length;
    await vi.advanceTimersByTimeAsync(3_600_000);
    expect(dials).toHaveLength(attempts + 1);
    supervisor.stop();
  });

  it.each([new RemoteSessionLostError('gone'), new RemoteWorkspaceSuspendedError('asleep')])(
    'is not retried after %s',
    async (error) => {
      const { first, outcome } = supervised(() => Promise.reject(error));
      first.drop(DROP);
      await vi.advanceTimersByTimeAsync(1000);
      expect(await outcome).toEqual({ kind: 'fatal', error });
    },
  );

  it('is restored immediately if the user needs it, even if the workspace is suspended', async () => {
    const results: (() => Promise<SupervisedConnection>)[] = [
      () => Promise.reject(down),
      // The user's request arrives during this attempt.
      async () => {
        requests.push(supervisor.reconnect());
        throw new RemoteWorkspaceSuspendedError('asleep');
      },
      async () => connection(),
    ];
    const { first, dials, supervisor } = supervised(async (isRequested) => {
      requested.push(isRequested);
      return results.shift()!();
    });
    const requested: boolean[] = [];
    const requests = [supervisor.reconnect()];
    await requests[0];
    first.drop(DROP);
    await vi.advanceTimersByTimeAsync(500);
    await expect(supervisor.reconnect()).rejects.toBe(down);
    await vi.advanceTimersByTimeAsync(2000);
    await requests[1];
    expect(requested).toEqual([true, false, true]);
    expect(dials.map(([, second]) => second)).toEqual([0.5, 2.5, 2.5]);
    supervisor.stop();
  });
});

describe('a stop', () => {
  it('closes the current connection, and interrupts a retry delay', async () => {
    const watching = supervised(async () => connection());
    watching.supervisor.stop();
    expect(await watching.outcome).toEqual({ kind: 'stopped' });
    expect(watching.first.close).toHaveBeenCalled();

    const waiting = supervised(() => Promise.reject(down));
    waiting.first.drop(DROP);
    await vi.advanceTimersByTimeAsync(500);
    waiting.supervisor.stop();
    expect(await waiting.outcome).toEqual({ kind: 'stopped' });
    expect([waiting.dials, vi.getTimerCount()]).toEqual([[], 0]);
  });

  it('closes a connection that is still being established', async () => {
    const late = connection();
    const { first, supervisor, outcome } = supervised(
      () => new Promise((resolve) => setTimeout(() => resolve(late), 3000)),
    );
    first.drop(DROP);
    await vi.advanceTimersByTimeAsync(2000);
    supervisor.stop();
    await vi.advanceTimersByTimeAsync(2000);
    expect(await outcome).toEqual({ kind: 'stopped' });
    expect(late.close).toHaveBeenCalled();
  });
});

describe('the first connection', () => {
  const never = new AbortController().signal;

  it('is retried for a minute, then reports the last failure', async () => {
    const dials: number[] = [];
    const failure = retryInitialDial(
      (step) => {
        dials.push(Date.now() / 1000);
        return Promise.reject(new Error(`failure ${step}`));
      },
      60_000,
      never,
    ).catch((error: unknown) => error);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(await failure).toEqual(new Error('failure 5'));
    expect(dials).toEqual([0, 1, 3, 7, 15, 31]);
  });

  it('is not retried if only the user can solve the problem, or after a stop', async () => {
    const dial = vi.fn(() => Promise.reject(down));
    await expect(retryInitialDial(dial, 60_000, never)).rejects.toBe(down);
    expect(dial).toHaveBeenCalledOnce();

    const stop = new AbortController();
    setTimeout(() => stop.abort(), 500);
    const attach = retryInitialDial(() => Promise.reject(new Error('busy')), 60_000, stop.signal);
    const failure = expect(attach).rejects.toThrow('the attach was stopped before it connected');
    await vi.advanceTimersByTimeAsync(500);
    await failure;
  });
});
