// The content of a memory sample, and the data that the services provide for it.
import fs from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import type { ProcessFigures } from '@/shell/contract';
import { useTempDir } from '@/test/support/tempDir';
import { type CrashReportClient, provideCrashReportClient } from '../crashReports';
import {
  addAllocBytes,
  clearAcpTransportCounters,
  registerAcpTransportCounters,
  unregisterAcpTransportCounters,
} from './counters';
import {
  clearCliMemoryProviders,
  clearProcessMemoryCache,
  getCliMemoryProvider,
  readProcessMemory,
  setCliMemoryProvider,
} from './harnessMemory';
import { snapshotMemory, stopMemoryMonitor } from './memoryMonitor';
import { setSessionTagProvider } from './sessionTags';

/**
 * Figures are given in bytes, as the sample expects them, so MIB turns round megabyte sizes into
 * input.
 */
const MIB = 2 ** 20;
const dir = useTempDir();
const client = {
  captureMessage: vi.fn<CrashReportClient['captureMessage']>(),
  setContext: vi.fn<CrashReportClient['setContext']>(),
  addBreadcrumb: vi.fn<CrashReportClient['addBreadcrumb']>(),
};

beforeEach(() => {
  vi.stubEnv('VEXEL_DESKTOP_CONFIG_DIR', dir());
  // With NODE_ENV set to 'test', crashReportDsn returns undefined and takeSample uses an empty tag
  // map, so no session would appear in any sample.
  vi.stubEnv('NODE_ENV', 'production');
  vi.stubEnv('VEXEL_TEST_CRASH_DSN', 'http://public@127.0.0.1:9/1');
  vi.clearAllMocks();
  provideCrashReportClient(client as Partial<CrashReportClient> as CrashReportClient);
  // Besides the timer, this clears the allocation counters and the session tag providers. The
  // transport counters and the CLI providers are separate, so they need the two calls below.
  stopMemoryMonitor();
  clearAcpTransportCounters();
  clearCliMemoryProviders();
});

const figures = (workingSet: number, pid = 7): ProcessFigures => ({
  type: 'page',
  pid,
  workingSet,
  peakWorkingSet: 2 * workingSet,
});
/**
 * Calls snapshotMemory directly, without the timer, and returns the context handed to the crash
 * client. snapshotMemory swallows its errors, so if the first sample of a test fails, lastCall is
 * undefined and this line throws. If a later one fails, the previous context comes back.
 */
const sample = async (processes: ProcessFigures[] = []) => {
  await snapshotMemory({ read: async () => processes });
  return client.setContext.mock.lastCall![1]!;
};

it('contains the sizes of all processes with their sessions, and the changes since the last sample', async () => {
  // Registered first on purpose: getSessionTags asks the providers in insertion order, so finding
  // s-1 below proves that a throwing provider doesn't stop the loop.
  setSessionTagProvider('broken', () => {
    throw new Error('No window.');
  });
  setSessionTagProvider('main-window', () => new Map([[7, { session_id: 's-1' }]]));
  // The key itself contains a secret, and the last assertion checks that it reaches neither the
  // crash client nor the trend file.
  setCliMemoryProvider('{"env":{"KEY":"secret"}}', () => ({ running: true, pid: 10, memory: null }));
  // A provider whose process has ended must not count as a second agent, so cli_child still
  // reports pid 10.
  setCliMemoryProvider('gone', () => ({ running: false, memory: null }));
  const counters = registerAcpTransportCounters('conn-1');
  counters.stdoutBytes += 300;
  counters.messages += 2;
  // The connection closes before the first sample, yet its 300 bytes must still appear in both the
  // total and the delta.
  unregisterAcpTransportCounters('conn-1');
  addAllocBytes('pty_output', 5);

  const first = await sample([figures(100 * MIB), { ...figures(MIB, 8), type: 'utility', name: 'network' }]);
  // The total is 100 MiB plus 1 MiB, which is 103,424 KB. The CLI's memory is unknown, so
  // rss_bytes is null rather than 0.
  expect(first).toMatchObject({
    per_process: {
      'page pid=7': '100MB (peak 200MB), session=s-1',
      'utility pid=8': '1MB (peak 2MB), name=network',
    },
    total_working_set_kb: 101 * 1024,
    cli_child: { running: true, pid: 10, rss_bytes: null },
    acp_transport: { stdout_bytes_total: 300, stdout_bytes_delta: 300, messages_delta: 2 },
    alloc_counters: { totals_bytes: { pty_output: 5 }, deltas_bytes: { pty_output: 5 } },
  });
  // The breadcrumb shows the unknown CLI memory as 0MB. The heap size depends on the test process,
  // so only its digits are matched.
  expect(client.addBreadcrumb.mock.lastCall![0]).toMatchObject({
    message: expect.stringMatching(/^Memory snapshot: total=101MB heap=\d+MB cli=0MB$/),
    data: { cli_pid: 10, tagged_sessions: [{ pid: 7, type: 'page', session_id: 's-1' }] },
  });
  // Nothing was counted in between, so the totals stay and the deltas fall to 0.
  expect(await sample()).toMatchObject({
    acp_transport: { stdout_bytes_total: 300, stdout_bytes_delta: 0 },
    alloc_counters: { totals_bytes: { pty_output: 5 }, deltas_bytes: { pty_output: 0 } },
  });
  const trend = fs.readFileSync(path.join(dir(), 'logs/memory-trend.jsonl'), 'utf8').trim().split('\n');
  expect(trend.map((line) => JSON.parse(line) as object)).toEqual([
    expect.objectContaining({ alloc_deltas_bytes: expect.objectContaining({ pty_output: 5 }) }),
    expect.objectContaining({ alloc_deltas_bytes: expect.objectContaining({ pty_output: 0 }) }),
  ]);
  expect(JSON.stringify([client.setContext.mock.calls, client.addBreadcrumb.mock.calls, trend])).not.toContain(
    'secret',
  );
});

it('warns above 3 GiB, and takes a sample even if the shell returns nothing', async () => {
  await sample([figures(3 * 1024 * MIB)]);
  expect(client.captureMessage).not.toHaveBeenCalled();
  // The previous call is exactly at the threshold of 3,145,728 KB, which doesn't warn because the
  // comparison is strict. These 1024 bytes add the one KB that does.
  await sample([figures(3 * 1024 * MIB + 1024)]);
  expect(client.captureMessage).toHaveBeenCalledWith(expect.stringContaining('High memory usage'), 'warning');
  // takeSample replaces a failed read with an empty list, so the rest of the sample is still
  // reported.
  await snapshotMemory({ read: () => Promise.reject(new Error('No browser.')) });
  expect(client.setContext.mock.lastCall![1]).toMatchObject({ per_process: {}, cli_child: null });
});

it('knows the process id of an agent only if a single one is running', () => {
  const memory = { rss: 1, heapTotal: 0, heapUsed: 0, external: 0, arrayBuffers: 0 };
  setCliMemoryProvider('a', () => ({ running: true, pid: 10, memory }));
  setCliMemoryProvider('b', () => ({ running: true, pid: 11, memory }));
  // The rss values are added up, 1 + 1 = 2. toEqual treats an undefined pid like a missing one,
  // but 10 or 11 would fail.
  expect(getCliMemoryProvider()()).toEqual({ running: true, memory: { ...memory, rss: 2 } });
});

it.skipIf(process.platform === 'win32')('measures a process in the background', async () => {
  // The first call has no figures yet and returns null. Polling repeats the call until the
  // background measurement has filled the cache.
  expect(readProcessMemory(process.pid)).toBeNull();
  await expect.poll(() => readProcessMemory(process.pid)?.rss).toBeGreaterThan(MIB);
  clearProcessMemoryCache(process.pid);
  expect(readProcessMemory(process.pid)).toBeNull();
});
