// The client of the analytics service, loaded only when usage is counted. It sends what it is told here, and collects
// nothing by itself.
import posthog from 'posthog-js/dist/module.slim.no-external';

export function startAnalyticsClient(token: string, host: string): void {
  posthog.init(token, {
    api_host: host,
    autocapture: false,
    capture_pageview: false,
    capture_pageleave: false,
    capture_performance: false,
    capture_exceptions: false,
    capture_heatmaps: false,
    capture_dead_clicks: false,
    rageclick: false,
    disable_session_recording: true,
    disable_surveys: true,
    disable_external_dependency_loading: true,
    // Otherwise it asks its host for settings at every start.
    advanced_disable_flags: true,
    person_profiles: 'identified_only',
    // Nothing of an account is left for the next start, when it may be signed out.
    persistence: 'memory',
    // The accounts that share this computer are never taken for one person.
    reuseAnonymousId: true,
    // The shell steers the window's browser, which the client takes for a bot's and then sends nothing.
    opt_out_useragent_filter: true,
  });
  // For whoever looks at a running application from outside.
  Object.assign(window, { analyticsClient: posthog });
}

export const capture = (title: string, attributes: Record<string, string | number>, timestamp: Date): void =>
  void posthog.capture(title, attributes, { timestamp });

let context: Record<string, string> = {};

/** Goes with every later event. */
export function registerContext(registered: Record<string, string>): void {
  context = registered;
  posthog.register(context);
}

export const identify = (distinctId: string, properties?: Record<string, string>): void =>
  posthog.identify(distinctId, properties);

/** The next events are nobody's. */
export function forgetUser(): void {
  posthog.reset();
  posthog.register(context);
}
