// The page's crash-report client, loaded only if this build has an address for reports. The main process knows that
// address and sends the client's data: it adds the version, removes private details and returns the service's status.
//
// This file doesn't import anything from the page; it is passed what it needs. After a failed startup, the page's own
// scripts can't be loaded again, and that is exactly when there is something to report.
import {
  browserProfilingIntegration,
  browserTracingCoreIntegration,
  captureFeedback,
  consoleIntegration,
  consoleLoggingIntegration,
  dedupeIntegration,
  eventFiltersIntegration,
  functionToStringIntegration,
  getClient,
  getIsolationScope,
  globalHandlersIntegration,
  init,
  linkedErrorsIntegration,
  startBrowserTracingPageLoadSpan,
  webVitalsIntegration,
} from '@sentry/browser';
import {
  type Attachment,
  type ErrorEvent,
  type EventHint,
  type SendFeedbackParams,
  serializeEnvelope,
  type Transport,
  triggerHandlers,
  uuid4,
} from '@sentry/core';
import type { EarlyRecord } from './earlyRecords';

export { addBreadcrumb, captureException, setContext, setUser } from '@sentry/browser';

/** The client sends nothing without an address. This one is never contacted. */
const PLACEHOLDER_ADDRESS = 'https://page@crash-reports.invalid/1';
const DEBUG_PARAMETER = 'crash-report-debug';
const FEEDBACK_SOURCE = 'vexel-tavrin-bug-report-dialog';
/** Long enough for the logs that are sent with a report. */
const FEEDBACK_TIMEOUT_MS = 60_000;

interface Surroundings {
  earlyRecords: EarlyRecord[];
  consoleLevels: ('log' | 'warn' | 'error')[];
  beforeSend(event: ErrorEvent, hint: EventHint): ErrorEvent;
  /** The maximum length of an error's text. */
  maxValueLength: number;
  /** Resolves with the service's HTTP status. */
  send(envelope: Uint8Array): Promise<number>;
}

/**
 * Larger envelopes are compressed. Uncompressed logs would block the window for seconds during the transfer, or even
 * crash it.
 */
const COMPRESSED_FROM_BYTES = 256 * 1024;

async function compressLarge(envelope: Uint8Array): Promise<Uint8Array> {
  if (envelope.length < COMPRESSED_FROM_BYTES) return envelope;
  // A blob is read in small parts, so the window stays responsive.
  const compressed = new Blob([envelope as Uint8Array<ArrayBuffer>])
    .stream()
    .pipeThrough(new CompressionStream('gzip'));
  return new Uint8Array(await new Response(compressed).arrayBuffer());
}

export function startCrashClient(surroundings: Surroundings): void {
  const { earlyRecords, consoleLevels, beforeSend, maxValueLength, send } = surroundings;
  // The main process respects the service's limits. If the client did so too, a limit on logs would also hold back the
  // user's feedback.
  const bridgeTransport = (): Transport => ({
    async send(envelope) {
      const body = serializeEnvelope(envelope);
      return {
        statusCode: await send(await compressLarge(typeof body === 'string' ? new TextEncoder().encode(body) : body)),
      };
    },
    flush: () => Promise.resolve(true),
  });
  const client = init({
    dsn: PLACEHOLDER_ADDRESS,
    transport: bridgeTransport,
    debug: new URLSearchParams(location.search).has(DEBUG_PARAMETER),
    dataCollection: { userInfo: false },
    sendClientReports: false,
    maxValueLength,
    tracesSampleRate: 1,
    traceLifecycle: 'static',
    profileSessionSampleRate: 1,
    profileLifecycle: 'trace',
    beforeSend,
    // Leaves out all integrations that watch clicks, keys, requests and loaded files, because these reveal what the
    // user works on.
    defaultIntegrations: false,
    integrations: [
      eventFiltersIntegration(),
      functionToStringIntegration(),
      globalHandlersIntegration(),
      linkedErrorsIntegration(),
      dedupeIntegration(),
      consoleIntegration(),
      consoleLoggingIntegration({ levels: consoleLevels }),
      browserTracingCoreIntegration({ instrumentPageLoad: false }),
      webVitalsIntegration({ ignore: ['inp', 'lcp', 'cls'] }),
      browserProfilingIntegration(),
    ],
  });
  // By default, the trace would be named after the page's address. The address looks like a file name, and those are
  // never reported.
  if (client) startBrowserTracingPageLoadSpan(client, { name: 'Page' });
  for (const { type, data } of earlyRecords) triggerHandlers(type, data);
}

export function deliverFeedback(feedback: SendFeedbackParams, attachments: Attachment[]): Promise<void> {
  const reportId = uuid4();
  return new Promise((resolve, reject) => {
    const client = getClient();
    if (!client) return reject(new Error('There is no crash-report client.'));
    const timer = setTimeout(() => fail('The service did not respond in time.'), FEEDBACK_TIMEOUT_MS);
    const stop = client.on('afterSendEvent', ({ event_id }, { statusCode = 0 }) => {
      if (event_id !== reportId) return;
      if (statusCode < 200 || statusCode > 299) return fail(`The service responded with status ${statusCode}.`);
      end();
      resolve();
    });
    const end = () => {
      clearTimeout(timer);
      stop();
    };
    const fail = (reason: string) => {
      end();
      reject(new Error(reason));
    };
    const name = getIsolationScope().getUser()?.username?.trim() || undefined;
    captureFeedback({ ...feedback, name, source: FEEDBACK_SOURCE }, { event_id: reportId, attachments });
  });
}
