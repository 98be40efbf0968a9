// Sends an envelope to the crash-report service.
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';

/** Logs alone can be many megabytes, and the connection may be slow. */
const ANSWER_TIMEOUT_MS = 60_000;
const COMPRESSED_FROM_BYTES = 32 * 1024;

const compress = promisify(gzip);

/** Returns the address that accepts the envelopes of a project. */
export function envelopeUrl(dsn: string): string {
  const url = new URL(dsn);
  const path = url.pathname.replace(/([^/]*)$/, 'api/$1/envelope/');
  return `${url.origin}${path}?${new URLSearchParams({ sentry_version: '7', sentry_key: url.username })}`;
}

/** Returns the service's response. Rejects if there is none. */
export async function postEnvelope(url: string, envelope: string | Uint8Array<ArrayBuffer>): Promise<Response> {
  const isLarge = envelope.length >= COMPRESSED_FROM_BYTES;
  const response = await fetch(url, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/x-sentry-envelope',
      ...(isLarge && { 'Content-Encoding': 'gzip' }),
    },
    body: isLarge ? await compress(envelope) : envelope,
    redirect: 'error',
    signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS),
  });
  await response.body?.cancel();
  return response;
}
