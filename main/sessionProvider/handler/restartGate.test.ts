import { beforeEach, describe, expect, it, vi } from 'vitest';
import { RestartGate, type RestartGateDeps } from './restartGate';

let turns: number;
let waitingForUser: Partial<ReturnType<RestartGateDeps['busyContext']>>;
let dispose: ReturnType<typeof vi.fn<() => Promise<void>>>;
let restarted: number[];
let failures: string[];
let gate: RestartGate;

beforeEach(() => {
  turns = 0;
  waitingForUser = {};
  dispose = vi.fn(async () => {});
  restarted = [];
  failures = [];
  gate = new RestartGate({
    busyContext: () => ({
      pendingPermissions: 0,
      inFlightSessions: 0,
      ...waitingForUser,
      harness: { configKey: '{"env":{"API_KEY":"secret"}}', provider: { hasActiveWork: () => turns > 0 } },
    }),
    dispose,
    onStopped: () => {},
    trackedCount: () => 0,
    onRestarted: () => restarted.push(gate.getRestartGeneration()),
    onRestartFailed: (message) => failures.push(message),
  });
});

it('defers a restart until all work has ended, and then restarts once', async () => {
  turns = 1;
  expect(await gate.restart()).toBe('busy');
  gate.setPendingRestart();
  await gate.track('inFlightCompacts', async () => {
    turns = 0;
    await gate.maybeFirePendingRestart();
    expect(dispose).not.toHaveBeenCalled();
  });
  await Promise.all([gate.maybeFirePendingRestart(), gate.maybeFirePendingRestart()]);
  expect(dispose).toHaveBeenCalledOnce();
  expect(restarted).toEqual([1]);
});

it('lists the work in progress without revealing the configured keys', () => {
  turns = 1;
  gate.begin('inFlightProbes');
  gate.begin('adoptedRuns');
  waitingForUser = { pendingPermissions: 2, parkedSsoOrgSelection: true };
  const sources = gate.busyBreakdown();
  expect(sources.slice(0, -1)).toEqual([
    'pendingPermissions=2',
    'inFlightProbes=1',
    'parkedSsoOrgSelection=1',
    'adoptedRuns=1',
  ]);
  expect(sources.at(-1)).toMatch(/^providerActiveWork=[0-9a-f]{8}$/);
});

describe('restarting', () => {
  it('starts immediately when forced, one restart after the other', async () => {
    turns = 1;
    gate.setPendingRestart();
    const order: string[] = [];
    dispose.mockImplementation(async () => {
      order.push('begin');
      await Promise.resolve();
      order.push('end');
    });
    expect(await Promise.all([gate.restart({ force: true }), gate.restart({ force: true })])).toEqual([
      'reloaded',
      'reloaded',
    ]);
    expect(order).toEqual(['begin', 'end', 'begin', 'end']);
    turns = 0;
    await gate.maybeFirePendingRestart();
    expect(dispose).toHaveBeenCalledTimes(2);
  });

  it('stops trying after three failures in a row, until it is requested again', async () => {
    dispose.mockRejectedValue(new Error('no way'));
    await expect(gate.restart()).rejects.toThrow('no way');
    gate.setPendingRestart();
    for (let idle = 0; idle < 5; idle += 1) await gate.maybeFirePendingRestart();
    expect(dispose).toHaveBeenCalledTimes(4);
    expect(failures).toEqual(['no way']);
    gate.resetRestartFailures();
    gate.setPendingRestart();
    dispose.mockResolvedValue();
    await gate.maybeFirePendingRestart();
    expect(restarted).toEqual([1]);
  });
});
