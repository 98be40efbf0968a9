// The one place that knows how the application's addresses are called inside Chromium, which refuses to open pages of
// a scheme that it does not know: `vexel://app/…` is `https://app.vexel.localhost/…` there. No such host is ever asked.

const APP_SCHEME = 'vexel';
const SUFFIX = '.vexel.localhost';

const APP_ORIGIN = `https://app${SUFFIX}`;

/** An address of the application as Chromium knows it; any other address stays as it is. */
export function toBrowserUrl(url: string): string {
  const match = /^vexel:\/\/([a-z0-9-]+)(?=[/?#]|$)/i.exec(url);
  return match ? `https://${match[1]!.toLowerCase()}${SUFFIX}${url.slice(match[0].length)}` : url;
}

/** The other way round. */
export function toAppUrl(url: string): string {
  const match = /^https:\/\/([a-z0-9-]+)\.vexel\.localhost(?=[/?#]|$)/.exec(url);
  return match ? `${APP_SCHEME}://${match[1]}${url.slice(match[0].length)}` : url;
}

/** The addresses of a scheme, in the form of a Chromium request pattern. */
export function requestPatterns(scheme: string): string[] {
  return scheme === APP_SCHEME ? [`https://*${SUFFIX}/*`, `${scheme}:*`] : [`${scheme}:*`];
}

/** Where the application's own pages come from: itself, and its development server. */
export const appOrigins = (devServerUrl: string | undefined): string[] =>
  devServerUrl === undefined ? [APP_ORIGIN] : [APP_ORIGIN, new URL(devServerUrl).origin];

/** Whether this is a page of the application itself. */
export const isAppPage = (browserUrl: string, devServerUrl: string | undefined): boolean =>
  URL.canParse(browserUrl) && appOrigins(devServerUrl).includes(new URL(browserUrl).origin);
