// Passes the capture engine's events to the analytics service, if this build collects usage counts.
import { LateClient } from '@/shared/utils/lateClient';
import { ipc } from '../ipc';
import type * as AnalyticsClientModule from './analyticsClient';
import { addListener } from './capture/engine';
import { startLateClient } from './startLateClient';
import { telemetrySettings } from './telemetrySettings';

type AnalyticsIdentity =
  | { kind: 'user'; email: string; name: string; norvexUserId: string }
  | { kind: 'device'; deviceId: string };

const LISTENER_ID = 'analytics-client';

const client = new LateClient<typeof AnalyticsClientModule>();

/** Call this once per page. Clicks that happen before the client has loaded are kept for it. */
export function initAnalyticsClient(): void {
  const stopListening = addListener(LISTENER_ID, (title, attributes) => {
    // Taken here and not inside the callback, because the callback may run only after the client
    // has loaded. The event keeps the time of the click.
    const timestamp = new Date();
    client.call((to) => to.capture(title, attributes, timestamp));
  });
  // Null means that no client is wanted: either the settings have no analytics entry or its
  // capture flag is off.
  const settings = telemetrySettings().then(({ analytics }) => (analytics?.capture ? analytics : null));
  void startLateClient('analytics', client, settings, async ({ token, host }) => {
    const loaded = await import('./analyticsClient');
    loaded.startAnalyticsClient(token, host);
    return loaded;
  });
  // If no client is provided, the value is null and the listener is removed. Once no listener is
  // left, the engine returns before it does any work for a click.
  void client.provided.then((started) => started ?? stopListening());
}

export const identifyAnalyticsUser = (identity: AnalyticsIdentity): void =>
  client.call((to) => {
    if (identity.kind === 'device') to.identify(identity.deviceId);
    else to.identify(identity.norvexUserId, { email: identity.email, name: identity.name });
  });

export const forgetAnalyticsUser = (): void => client.call((to) => to.forgetUser());

/**
 * registerContext replaces the kept context, and forgetUser registers that context again after its
 * reset. A second caller must therefore pass appVersion too, or it is gone after the next
 * sign-out.
 */
export async function registerAnalyticsAppContext(): Promise<void> {
  const appVersion = await ipc.getAppVersion();
  client.call((to) => to.registerContext({ appVersion }));
}
