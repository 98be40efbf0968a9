// The identity in crash reports and usage counts: the signed-in account, or otherwise this installation.
import { loggableError } from '../errorMessage';
import { ipc } from '../ipc';
import { useAuthStore } from '../stores/authStore';
import { forgetAnalyticsUser, identifyAnalyticsUser, registerAnalyticsAppContext } from './analytics';
import { reportError, setCrashReportUser } from './crashReporting';
import { telemetrySettings } from './telemetrySettings';

/** Only the latest request counts, because the account may change while one is running. */
let latestRequest = 0;

export async function resolveAndIdentifyUser(): Promise<void> {
  const request = ++latestRequest;
  const { crashReports, analytics } = await telemetrySettings();
  if (!crashReports && !analytics?.capture) return;

  const profile = await ipc.getUserProfile().catch((error: unknown) => {
    console.error('[analytics] failed to fetch analytics identity', loggableError(error));
    return undefined;
  });
  if (request !== latestRequest) return;
  if (profile) {
    const { id, email, name } = profile;
    setCrashReportUser({ id, email, username: name });
    identifyAnalyticsUser({ kind: 'user', email, name, norvexUserId: id });
    return;
  }

  const { preferences } = await ipc.getConfig();
  const deviceId = preferences.analytics?.deviceId;
  if (deviceId && request === latestRequest) identifyAnalyticsUser({ kind: 'device', deviceId });
}

const reportFailure = (what: string) => (error: unknown) => {
  console.error(`[analytics] ${what}`, loggableError(error));
  reportError(error);
};

const resolveIdentity = () => resolveAndIdentifyUser().catch(reportFailure('failed to resolve identity'));

/** Removes the previous account's name, so that nothing after its sign-out is attributed to it. */
function renewIdentity(): void {
  setCrashReportUser(null);
  forgetAnalyticsUser();
  void resolveIdentity();
}

/** Runs in the background and never delays the page. */
export function startIdentity(): void {
  ipc.onMessage(({ type }) => {
    if (type === 'authStatusChanged') renewIdentity();
  });
  // A sign-out that happens outside the application doesn't cause an event.
  useAuthStore.subscribe(({ status }, previous) => {
    if (status === 'unauthenticated' && previous.status === 'authenticated') renewIdentity();
  });
  void resolveIdentity();
  registerAnalyticsAppContext().catch(reportFailure('failed to register app context'));
}
