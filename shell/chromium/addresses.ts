// Converts the application's addresses to those that Chromium uses internally, because Chromium refuses to open pages
// with an unknown scheme: `vexel://app/…` becomes `https://app.vexel.localhost/…`. No request is ever sent to such a
// host.

const APP_SCHEME = 'vexel';
const SUFFIX = '.vexel.localhost';

const APP_ORIGIN = `https://app${SUFFIX}`;

/** Returns the address that Chromium uses for an application address; other addresses stay unchanged. */
export function toBrowserUrl(url: string): string {
  const match = /^vexel:\/\/([a-z0-9-]+)(?=[/?#]|$)/i.exec(url);
  return match ? `https://${match[1]!.toLowerCase()}${SUFFIX}${url.slice(match[0].length)}` : url;
}

/** Returns the application address for one that Chromium uses. */
export function toAppUrl(url: string): string {
  const match = /^https:\/\/([a-z0-9-]+)\.vexel\.localhost(?=[/?#]|$)/.exec(url);
  return match ? `${APP_SCHEME}://${match[1]}${url.slice(match[0].length)}` : url;
}

/** Returns the addresses of a scheme as Chromium request patterns. */
export function requestPatterns(scheme: string): string[] {
  return scheme === APP_SCHEME ? [`https://*${SUFFIX}/*`, `${scheme}:*`] : [`${scheme}:*`];
}

/** The origins of the application's own pages: the application itself and its development server. */
export const appOrigins = (devServerUrl: string | undefined): string[] =>
  devServerUrl === undefined ? [APP_ORIGIN] : [APP_ORIGIN, new URL(devServerUrl).origin];

/** Whether this is one of the application's own pages. */
export const isAppPage = (browserUrl: string, devServerUrl: string | undefined): boolean =>
  URL.canParse(browserUrl) && appOrigins(devServerUrl).includes(new URL(browserUrl).origin);
