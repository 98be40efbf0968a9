// The one place that knows how the application's addresses are called inside Chromium, which refuses to open pages of
// a scheme that it does not know: `vexel://app/…` is `https://app.vexel.localhost/…` there. No such host is ever asked.

const APP_SCHEME = 'vexel';
const SUFFIX = '.vexel.localhost';

export const APP_ORIGIN = `https://app${SUFFIX}`;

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

/** Whether this is a page of the application itself, served by it or by its development server. */
export function isAppPage(browserUrl: string, devServerUrl: string | undefined): boolean {
  const origin = URL.canParse(browserUrl) ? new URL(browserUrl).origin : '';
  return origin === APP_ORIGIN || (devServerUrl !== undefined && origin === new URL(devServerUrl).origin);
}
