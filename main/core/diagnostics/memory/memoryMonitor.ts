// Measures the memory use of the whole application once a minute. The samples are added to later crash reports and, in
// an unpackaged build, to a file that shows the trend.
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { getHeapSpaceStatistics, getHeapStatistics } from 'node:v8';
import { IS_PACKAGED } from '@/shared/constants/build';
import type { Metrics } from '@/shell/contract';
import { addCrashBreadcrumb, captureMessage, setCrashContext } from '../crashReports';
import { isHeapSnapshotEnabled, maybeAutoCaptureHeapSnapshot } from '../heapSnapshots';
import { crashReportDsn } from '../telemetrySettings';
import { createLogger, MAX_LOG_BYTES } from '../../logging';
import { desktopPaths } from '../../paths';
import { RotatingFile } from '../../rotatingFile';
import { getCurrentWindow } from '../../window/mainWindow';
import { clearAllocCounters, getAcpTransportStats, getAllocCounterStats } from './counters';
import { getCliMemoryProvider } from './harnessMemory';
import { type MemorySample, toBreadcrumb, toCrashContext, totalWorkingSetKb, toTrendLine } from './memorySample';
import { clearSessionTagProviders, getSessionTags } from './sessionTags';

const log = createLogger('memoryMonitor');

const SAMPLE_INTERVAL_MS = 60_000;
const THRESHOLD_KB = 3 * 1024 * 1024;
/** Gives the shell enough time to find the processes of the window's page and the views. */
const TAGS_WAIT_MS = 5_000;

/**
 * Only crash reports contain the sessions of the processes. If none are sent, don't look for these processes, because
 * the browser would have to start another process for the search.
 */
const isReported = (): boolean => crashReportDsn() !== undefined;

let timer: NodeJS.Timeout | undefined;
let trendFile: RotatingFile | undefined;

/** Takes the first sample immediately, before there is a window. */
export function startMemoryMonitor(metrics: Metrics): void {
  const hasReader = !IS_PACKAGED || isReported() || isHeapSnapshotEnabled();
  if (timer || !hasReader) return;
  timer = setInterval(() => void snapshotMemory(metrics), SAMPLE_INTERVAL_MS).unref();
  void snapshotMemory(metrics);
}

/** Also clears the sources of the samples. */
export function stopMemoryMonitor(): void {
  clearInterval(timer);
  timer = undefined;
  clearAllocCounters();
  clearSessionTagProviders();
}

/** Never throws. */
export async function snapshotMemory(metrics: Metrics): Promise<void> {
  // The first sample is taken before there is a window. It must not delay startup, so it skips the slow steps.
  const hasWindow = getCurrentWindow() !== null;
  try {
    if (hasWindow && isReported()) await findTaggedProcesses();
    const sample = await takeSample(metrics);
    if (!IS_PACKAGED) appendToTrend(sample);
    setCrashContext('memory_snapshot', toCrashContext(sample));
    addCrashBreadcrumb(toBreadcrumb(sample));
    const largest = Math.max(0, ...sample.processes.map(({ workingSet }) => workingSet));
    if (hasWindow) maybeAutoCaptureHeapSnapshot(sample.heap.external_memory, largest / 1024);
    if (process.env.VEXEL_MEMORY_SENTRY_EVERY_SAMPLE === '1') {
      captureMessage('Memory sample (per-sample capture enabled)', 'info');
    }
    if (totalWorkingSetKb(sample) > THRESHOLD_KB) {
      captureMessage('High memory usage: total working set exceeds 3GB threshold', 'warning');
    }
  } catch (error) {
    log.debug('snapshot failed — swallowed', error);
  }
}

/** Waits for the shell, which only starts looking for the processes when their ids are first requested. */
async function findTaggedProcesses(): Promise<void> {
  getSessionTags();
  await delay(TAGS_WAIT_MS, undefined, { ref: false });
}

async function takeSample(metrics: Metrics): Promise<MemorySample> {
  const processes = await metrics.read().catch(() => []);
  return {
    main: process.memoryUsage(),
    heap: getHeapStatistics(),
    heapSpaces: getHeapSpaceStatistics(),
    processes,
    tags: isReported() ? getSessionTags() : new Map(),
    cli: getCliMemoryProvider()(),
    transport: getAcpTransportStats(),
    alloc: getAllocCounterStats(),
  };
}

function appendToTrend(sample: MemorySample): void {
  const file = path.join(desktopPaths.logsDir(), 'memory-trend.jsonl');
  trendFile ??= new RotatingFile(file, { maxBytes: MAX_LOG_BYTES });
  trendFile.appendLine(toTrendLine(sample, new Date()));
}
