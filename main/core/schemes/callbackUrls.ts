// Sign-in callbacks that arrive as addresses, from the command line of a second start or from the operating
// system. They wait here until somebody can take them.
import { APP_SCHEME } from '@/shared/constants/schemes';

export const ORG_CONNECTOR_CALLBACK_URL = `${APP_SCHEME}://oauth/callback`;

export function isOrgConnectorCallbackUrl(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, host, pathname } = new URL(text);
  return `${protocol}//${host}${pathname}` === ORG_CONNECTOR_CALLBACK_URL;
}

export const extractOrgConnectorCallbackUrl = (argv: readonly string[]): string | undefined =>
  argv.find(isOrgConnectorCallbackUrl);

/** The outcome of a sign-in that such an address brings, unless it brings none. */
export function parseOrgConnectorCallbackUrl(url: string): { code: string; state: string } | undefined {
  if (!isOrgConnectorCallbackUrl(url)) return undefined;
  const { searchParams } = new URL(url);
  const [code, state] = [searchParams.get('code'), searchParams.get('state')];
  return code && state ? { code, state } : undefined;
}

/** The `state` of a sign-in that brings an error in place of its outcome: mostly, the user has declined it. */
export function parseFailedCallbackUrl(url: string): string | undefined {
  const params = isOrgConnectorCallbackUrl(url) ? new URL(url).searchParams : undefined;
  return (params?.has('error') && params.get('state')) || undefined;
}

type Sink = (url: string) => void;

let sink: Sink | undefined;
const queue: string[] = [];

export function queueOrgConnectorCallbackUrl(url: string): void {
  if (sink) sink(url);
  else queue.push(url);
}

/** The new sink gets every address that waited, in the order in which they came. */
export function registerOrgConnectorCallbackSink(next: Sink): void {
  sink = next;
  for (const url of queue.splice(0)) next(url);
}
