// The client of the analytics service, loaded only if usage counts are collected. It sends only what is passed to it
// and collects nothing by itself.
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
    // Otherwise the client requests settings from its host on every startup.
    advanced_disable_flags: true,
    person_profiles: 'identified_only',
    // Nothing about an account is kept for the next startup, when the user may be signed out.
    persistence: 'memory',
    // Different accounts on this computer must not be merged into one person.
    reuseAnonymousId: true,
    // The shell controls the window's browser by automation. The client would mistake it for a bot and send nothing.
    opt_out_useragent_filter: true,
  });
  // For tools that inspect a running application from outside.
  Object.assign(window, { analyticsClient: posthog });
}

export const capture = (title: string, attributes: Record<string, string | number>, timestamp: Date): void =>
  void posthog.capture(title, attributes, { timestamp });

let context: Record<string, string> = {};

/** Added to every later event. */
export function registerContext(registered: Record<string, string>): void {
  context = registered;
  posthog.register(context);
}

export const identify = (distinctId: string, properties?: Record<string, string>): void =>
  posthog.identify(distinctId, properties);

/** Later events don't belong to any user. */
export function forgetUser(): void {
  posthog.reset();
  posthog.register(context);
}
