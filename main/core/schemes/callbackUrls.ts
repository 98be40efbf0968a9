// Sign-in callbacks that arrive as addresses, from the command line of a second instance or from the operating system.
// They are queued until a receiver is registered.
import { APP_SCHEME } from '@/shared/constants/schemes';

export const ORG_CONNECTOR_CALLBACK_URL = `${APP_SCHEME}://oauth/callback`;

export function isOrgConnectorCallbackUrl(text: string): boolean {
  if (!URL.canParse(text)) return false;
  const { protocol, host, pathname } = new URL(text);
  return `${protocol}//${host}${pathname}` === ORG_CONNECTOR_CALLBACK_URL;
}

export const extractOrgConnectorCallbackUrl = (argv: readonly string[]): string | undefined =>
  argv.find(isOrgConnectorCallbackUrl);

/** Returns the result of a sign-in, or undefined if the address doesn't contain one. */
export function parseOrgConnectorCallbackUrl(url: string): { code: string; state: string } | undefined {
  if (!isOrgConnectorCallbackUrl(url)) return undefined;
  const { searchParams } = new URL(url);
  const [code, state] = [searchParams.get('code'), searchParams.get('state')];
  return code && state ? { code, state } : undefined;
}

/** Returns the `state` of a sign-in that ended with an error, usually because the user declined it. */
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

/** The new sink receives all queued addresses, in the order in which they arrived. */
export function registerOrgConnectorCallbackSink(next: Sink): void {
  sink = next;
  for (const url of queue.splice(0)) next(url);
}
