// Adds the page's memory use to the crash reports of the page and of the main process.
import { z } from 'zod';
import { useChatStore } from '../session/sessionStore';
import { ipc } from '../ipc';
import { type CrashClient, crashClient } from './crashReporting';

const SAMPLE_INTERVAL_MS = 60_000;
const CONTEXT = 'renderer_memory';

const heapFigure = z.number().nonnegative();
/** This browser offers the figures, but no standard defines them. */
const performanceMemorySchema = z.object({
  usedJSHeapSize: heapFigure,
  totalJSHeapSize: heapFigure,
  jsHeapSizeLimit: heapFigure,
});

function getPerformanceMemory() {
  const { memory } = performance as { memory?: unknown };
  return performanceMemorySchema.safeParse(memory).data;
}

function getSessionStoreMetrics() {
  const { sessions } = useChatStore.getState();
  const sessionCount = Object.keys(sessions).length;
  try {
    return { sessionCount, sessionsEstimatedBytes: JSON.stringify(sessions).length };
  } catch {
    // The JSON text would exceed the maximum length of a string.
    return { sessionCount, sessionsEstimatedBytes: 0 };
  }
}

const inMegabytes = (bytes: number) => `${(bytes / 1024 / 1024).toFixed(1)} MB`;

function snapshotMemory(client: CrashClient): void {
  const memory = getPerformanceMemory();
  if (!memory) return;
  const context = {
    ...memory,
    domNodeCount: document.getElementsByTagName('*').length,
    ...getSessionStoreMetrics(),
  };
  client.setContext(CONTEXT, context);
  ipc.setSentryContext(CONTEXT, context);
  const { usedJSHeapSize, totalJSHeapSize, jsHeapSizeLimit } = memory;
  client.addBreadcrumb({
    category: CONTEXT,
    level: 'info',
    data: context,
    message:
      `JS heap: ${inMegabytes(usedJSHeapSize)} used / ${inMegabytes(totalJSHeapSize)} total / ` +
      `${inMegabytes(jsHeapSizeLimit)} limit`,
  });
}

/** Runs until the page is closed. Without a crash-report client, it takes no samples. */
export async function startRendererMemoryMonitor(): Promise<void> {
  const client = await crashClient();
  if (!client) return;
  snapshotMemory(client);
  setInterval(snapshotMemory, SAMPLE_INTERVAL_MS, client);
}
