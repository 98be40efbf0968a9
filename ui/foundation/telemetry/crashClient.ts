// The page's crash-report client, loaded only when there is an address. The main process knows the address, and sends
// what the client hands it: it adds the version, takes private things out, and gives the service's answer back.
//
// This file is given what it needs of the page and imports none of it. After a start that failed, the page's own scripts
// cannot be loaded a second time, and just then there is something to report.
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

/** The client sends nothing without an address. This one leads nowhere. */
const PLACEHOLDER_ADDRESS = 'https://page@crash-reports.invalid/1';
const DEBUG_PARAMETER = 'crash-report-debug';
const FEEDBACK_SOURCE = 'vexel-tavrin-bug-report-dialog';
/** The logs that go with a report can be long. */
const FEEDBACK_TIMEOUT_MS = 60_000;

interface Surroundings {
  earlyRecords: EarlyRecord[];
  consoleLevels: ('log' | 'warn' | 'error')[];
  beforeSend(event: ErrorEvent, hint: EventHint): ErrorEvent;
  /** Of an error's text. */
  maxValueLength: number;
  /** Answers the service's status. */
  send(envelope: Uint8Array): Promise<number>;
}

/** Uncompressed, the logs of a report would hold the window up for seconds on their way, or even end it. */
const COMPRESSED_FROM_BYTES = 256 * 1024;

async function compressLarge(envelope: Uint8Array): Promise<Uint8Array> {
  if (envelope.length < COMPRESSED_FROM_BYTES) return envelope;
  // A blob comes in small parts, and the window answers between them.
  const compressed = new Blob([envelope as Uint8Array<ArrayBuffer>])
    .stream()
    .pipeThrough(new CompressionStream('gzip'));
  return new Uint8Array(await new Response(compressed).arrayBuffer());
}

export function startCrashClient(surroundings: Surroundings): void {
  const { earlyRecords, consoleLevels, beforeSend, maxValueLength, send } = surroundings;
  // The main process keeps to the service's limits. This half would hold back what the user writes for those of logs.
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
    // None of those that watch clicks, keys, requests and loaded files: they name what the user works on.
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
  // By its address it would look like a file, whose name never leaves.
  if (client) startBrowserTracingPageLoadSpan(client, { name: 'Page' });
  for (const { type, data } of earlyRecords) triggerHandlers(type, data);
}

export function deliverFeedback(feedback: SendFeedbackParams, attachments: Attachment[]): Promise<void> {
  const reportId = uuid4();
  return new Promise((resolve, reject) => {
    const client = getClient();
    if (!client) return reject(new Error('There is no crash-report client.'));
    const timer = setTimeout(() => fail('The service has not answered.'), FEEDBACK_TIMEOUT_MS);
    const stop = client.on('afterSendEvent', ({ event_id }, { statusCode = 0 }) => {
      if (event_id !== reportId) return;
      if (statusCode < 200 || statusCode > 299) return fail(`The service answered ${statusCode}.`);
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
