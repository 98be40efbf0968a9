// The crash-report client and its library. Loaded only if there is an address to report to.
import os from 'node:os';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import {
  addBreadcrumb,
  captureEvent,
  captureException,
  captureMessage,
  createStackParser,
  createTransport,
  eventFiltersIntegration,
  getGlobalScope,
  linkedErrorsIntegration,
  logger,
  parseEnvelope,
  setCurrentClient,
  setUser,
  spanToTraceHeader,
  startInactiveSpan,
  type Transport,
} from '@sentry/core';
import { nodeStackLineParser, ServerRuntimeClient, type ServerRuntimeClientOptions } from '@sentry/core/server';
import { APP_NAME } from '@/shared/constants/app';
import { APP_VERSION } from '@/shared/constants/build';
import { MAX_ERROR_LENGTH } from '@/shared/utils/crashEvents';
import { createLogger } from '../logging';
import type { CrashReportClient } from './crashReports';
import { filterEnvelope, type Release } from './filterEnvelope';
import { blockEvent, type EventHook } from './reportRules';
import { envelopeUrl, postEnvelope } from './sendEnvelope';
import { provideStartTrace } from './startTrace';

const log = createLogger('sentry');

const RELEASE: Release = { release: APP_VERSION, environment: 'production' };

/** Problems with the user's own connection, which are not reported. */
const TRANSIENT_NET_ERROR_PATTERN = new RegExp(
  `^net::ERR_(?:${[
    'INTERNET_DISCONNECTED',
    'NETWORK_CHANGED',
    'NAME_NOT_RESOLVED',
    'CONNECTION_(?:REFUSED|RESET|ABORTED|TIMED_OUT|CLOSED)',
    'SOCKET_NOT_CONNECTED',
    'TIMED_OUT',
    'TUNNEL_CONNECTION_FAILED',
    'ADDRESS_UNREACHABLE',
    'PROXY_CONNECTION_FAILED',
  ].join('|')})$`,
);

const OS_NAMES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macOS', linux: 'Linux', win32: 'Windows' };

function describeMachine(): void {
  const scope = getGlobalScope();
  scope.setContext('os', { name: OS_NAMES[process.platform] ?? process.platform, kernel_version: os.release() });
  scope.setContext('device', { arch: process.arch, memory_size: os.totalmem(), processor_count: os.cpus().length });
  const startedAt = new Date(performance.timeOrigin).toISOString();
  scope.setContext('app', { app_name: APP_NAME, app_version: APP_VERSION, app_start_time: startedAt });
}

type Body = string | Uint8Array<ArrayBuffer>;

/**
 * The service limits the rate of each type of report, and this transport remembers the limits. The main process and the
 * page share it, so that both respect them.
 */
const createService = (url: string): Transport =>
  createTransport({ recordDroppedEvent: () => {} }, async ({ body }) => {
    const { status, headers } = await postEnvelope(url, body as Body);
    const limits = {
      'x-sentry-rate-limits': headers.get('x-sentry-rate-limits'),
      'retry-after': headers.get('retry-after'),
    };
    return { statusCode: status, headers: limits };
  });

const decompress = promisify(gunzip);
const GZIP_START = 0x1f;

async function relay(envelope: Uint8Array, service: Transport): Promise<number> {
  try {
    const bytes = envelope[0] === GZIP_START ? await decompress(envelope) : envelope;
    // Add the contexts of the main process to the page's report, except for the id of the main process's own profile.
    const { profile: _profile, ...contexts } = getGlobalScope().getScopeData().contexts;
    const filtered = filterEnvelope(parseEnvelope(bytes), RELEASE, contexts);
    // The page doesn't know the service's address and key, so these headers contain a placeholder.
    delete filtered[0].dsn;
    delete filtered[0].trace;
    return (await service.send(filtered)).statusCode ?? 0;
  } catch (error) {
    // A warning would itself be reported.
    log.debug('a report from the page could not be forwarded', error);
    return 0;
  }
}

/** The trace starts with the process, even though the client is loaded later, and ends when the page has loaded. */
export function traceStart(): void {
  const startedAt = performance.timeOrigin;
  const start = startInactiveSpan({ name: 'Start', op: 'app.start', startTime: startedAt, forceTransaction: true });
  provideStartTrace({
    header: spanToTraceHeader(start),
    end(pageRequestedAt) {
      const now = Date.now();
      const part = (name: string, op: string, startTime: number, end: number) =>
        startInactiveSpan({ name, op, startTime, parentSpan: start }).end(end);
      part('Main process', 'app.boot', startedAt, pageRequestedAt);
      part('Page', 'app.load', pageRequestedAt, now);
      start.end(now);
    },
  });
}

export type CrashClient = ServerRuntimeClient;

export function startCrashClient(dsn: string, onEvent: EventHook): { client: CrashClient; reports: CrashReportClient } {
  describeMachine();
  const service = createService(envelopeUrl(dsn));
  const client = new ServerRuntimeClient({
    dsn,
    ...RELEASE,
    platform: 'node',
    debug: Boolean(process.env.VEXEL_SENTRY_DEBUG),
    dataCollection: { userInfo: false },
    sendClientReports: false,
    attachStacktrace: false,
    maxValueLength: MAX_ERROR_LENGTH,
    // The memory context contains nested records.
    normalizeDepth: 5,
    tracesSampleRate: 1,
    traceLifecycle: 'static',
    stackParser: createStackParser(nodeStackLineParser()),
    integrations: [eventFiltersIntegration({ disableErrorDefaults: true }), linkedErrorsIntegration()],
    ignoreErrors: [TRANSIENT_NET_ERROR_PATTERN],
    transport: () => ({
      flush: service.flush,
      send: (envelope) => service.send(filterEnvelope(envelope, RELEASE)),
    }),
    beforeSend: onEvent,
    // The profiler, which crashReporting.ts adds later, uses these two options.
    profileSessionSampleRate: 1,
    profileLifecycle: 'trace',
  } as ServerRuntimeClientOptions);
  setCurrentClient(client);
  client.init();
  const reports: CrashReportClient = {
    captureException,
    captureMessage,
    captureBlock: (position) => captureEvent(blockEvent(position)),
    captureLog: (level, message, attributes) => logger[level](message, attributes),
    setContext: (key, context) => getGlobalScope().setContext(key, context),
    setUser: (user) => setUser(user && { ...user }),
    addBreadcrumb,
    relay: (envelope) => relay(envelope, service),
    flush: async (timeoutMs) => client.flush(timeoutMs),
  };
  return { client, reports };
}
