// Tells the crash reports of both halves how much memory the page uses.
import { z } from 'zod';
import { useChatStore } from '../session/sessionStore';
import { ipc } from '../ipc';
import { type CrashClient, crashClient } from './crashReporting';

const SAMPLE_INTERVAL_MS = 60_000;
const CONTEXT = 'renderer_memory';

const heapFigure = z.number().nonnegative();
/** Offered by this browser alone, and by no standard. */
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
    // Longer than a string can be.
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

/** For the life of the page. Without a client to carry them there are no samples. */
export async function startRendererMemoryMonitor(): Promise<void> {
  const client = await crashClient();
  if (!client) return;
  snapshotMemory(client);
  setInterval(snapshotMemory, SAMPLE_INTERVAL_MS, client);
}
