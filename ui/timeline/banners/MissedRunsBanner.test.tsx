import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MissedRunEntry } from '@/shared/types/scheduledTask';
import { route } from '@/ui/foundation/eventDispatcher';
import { useMissedRunsStore } from '@/ui/foundation/stores/missedRunsStore';
import { MissedRunsBanner } from './MissedRunsBanner';

const main = vi.hoisted(() => ({ listMissedRuns: vi.fn(), resolveMissedRun: vi.fn() }));
vi.mock('@/ui/foundation/ipc', () => ({ ipc: main }));

const missed = (taskId: string): MissedRunEntry => ({ taskId, taskName: `Task ${taskId}`, missedAt: 0 });
const push = (...ids: string[]) => act(() => route({ type: 'missedRunsChanged', entries: ids.map(missed) }));
const row = (id: string) => within(screen.getByText(`Task ${id}`).closest('li')!);
const button = (id: string, name: string) => row(id).getByRole<HTMLButtonElement>('button', { name });
const press = (id: string, name: string, detail = 1) =>
  act(async () => void fireEvent.click(button(id, name), { detail }));

beforeEach(() => {
  vi.resetAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  useMissedRunsStore.setState(useMissedRunsStore.getInitialState(), true);
  main.listMissedRuns.mockResolvedValue([missed('a'), missed('b')]);
});
afterEach(cleanup);

it('keeps a list that was pushed before the reply to its first request', async () => {
  let reply: (entries: MissedRunEntry[]) => void;
  main.listMissedRuns.mockReturnValue(new Promise((resolve) => (reply = resolve)));
  render(<MissedRunsBanner />);
  push('newer');
  await act(async () => reply([missed('older')]));
  expect(screen.getByRole('status').textContent).toMatch(/Missed scheduled runs1Task newer/);
  push();
  expect(screen.queryByRole('status')).toBeNull();
});

it('resolves one row at a time, reports a failure, and lets the main process remove the row', async () => {
  let fail: (error: Error) => void;
  main.resolveMissedRun.mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  await act(async () => void render(<MissedRunsBanner />));
  await press('a', 'Skip');
  expect(['a', 'b'].map((id) => button(id, 'Run now').disabled)).toEqual([true, false]);
  await act(async () => fail(new Error('full disk')));
  expect(row('a').getByRole('alert').textContent).toBe('Could not resolve the missed run. Try again.');

  await press('a', 'Run now');
  expect(main.resolveMissedRun.mock.calls).toEqual([
    ['a', 'skip'],
    ['a', 'run'],
  ]);
  expect(row('a').queryByRole('alert')).toBeNull();
  push('b');
  // The second half of a double click, when the next row is already under the pointer.
  await press('b', 'Run now', 2);
  expect(main.resolveMissedRun).toHaveBeenCalledTimes(2);
});
