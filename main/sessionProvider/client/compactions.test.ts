import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { CompactResult } from '@/shared/acp/results';
import { COMPACTION_ANSWER_TIMEOUT_MS, COMPACTION_TIMEOUT_MS, Compactions } from './compactions';

const reportEnd = vi.fn();
let isLinkLost: boolean;
let compactions: Compactions;

beforeEach(() => {
  vi.useFakeTimers();
  reportEnd.mockClear();
  isLinkLost = false;
  compactions = new Compactions({ reportEnd, isLinkLost: () => isLinkLost });
});
afterEach(() => void vi.useRealTimers());

const never = () => new Promise<CompactResult>(() => {});

it('ends a compaction that the agent does not start, or about which it reports nothing for too long', async () => {
  const unstarted = compactions.request('s', never);
  await vi.advanceTimersByTimeAsync(COMPACTION_ANSWER_TIMEOUT_MS);
  expect(await unstarted).toEqual({ status: 'failed', errorMessage: 'The agent did not start the compaction.' });

  const unfinished = compactions.request('s', never);
  compactions.reported('s', { kind: 'compaction_start' });
  await vi.advanceTimersByTimeAsync(COMPACTION_TIMEOUT_MS - 1);
  compactions.reported('s', { kind: 'summarization_retry_scheduled' });
  await vi.advanceTimersByTimeAsync(COMPACTION_TIMEOUT_MS - 1);
  expect(await compactions.request('s', never)).toMatchObject({ status: 'failed' });
  expect(reportEnd).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  const errorMessage = 'The agent did not finish the compaction.';
  expect(await unfinished).toEqual({ status: 'failed', errorMessage });
  expect(reportEnd).toHaveBeenCalledExactlyOnceWith('s', { errorMessage });
});

it('continues a compaction if only the connection was lost, but ends it after any other error', async () => {
  let fail = (_error: Error) => {};
  const send = () => new Promise<CompactResult>((_, reject) => (fail = reject));
  const first = compactions.request('s', send);
  compactions.reported('s', { kind: 'compaction_start' });
  fail(new Error('refused'));
  await expect(first).rejects.toThrow('refused');
  expect(reportEnd).toHaveBeenCalledExactlyOnceWith('s', { aborted: true });

  const second = compactions.request('s', send);
  compactions.reported('s', { kind: 'compaction_start' });
  isLinkLost = true;
  fail(new Error('lost'));
  await vi.advanceTimersByTimeAsync(COMPACTION_ANSWER_TIMEOUT_MS);
  expect(reportEnd).toHaveBeenCalledOnce();
  compactions.end('s', {});
  expect(await second).toEqual({ status: 'completed' });
  expect(reportEnd).toHaveBeenLastCalledWith('s', {});
  expect(vi.getTimerCount()).toBe(0);
});
