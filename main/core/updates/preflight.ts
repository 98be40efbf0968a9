// Sends a HEAD request for the feed's metadata, so that a check only starts if it can succeed.
import type { UpdateChannel } from '@/shared/constants/preferences';
import { formatErrorWithCause } from './failures';

const PREFLIGHT_TIMEOUT_MS = 10_000;
/** The delays before the second, third and fourth attempt. */
const PREFLIGHT_RETRY_DELAYS_MS = [500, 1000, 5000];

export function platformUpdateMetadataFile(channel: UpdateChannel, platform: NodeJS.Platform): string {
  if (platform === 'darwin') return `${channel}-mac.yml`;
  return platform === 'linux' ? `${channel}-linux.yml` : `${channel}.yml`;
}

/**
 * Resolves when the feed has responded. Only server errors and failed connections are retried, because the feed would
 * reject any other request again.
 */
export async function preflightUpdateMetadata(fetchFn: typeof fetch, feedUrl: string, file: string): Promise<void> {
  let failure = '';
  for (const delay of [0, ...PREFLIGHT_RETRY_DELAYS_MS]) {
    if (delay > 0) await new Promise((resolve) => setTimeout(resolve, delay));
    try {
      const signal = AbortSignal.timeout(PREFLIGHT_TIMEOUT_MS);
      const { ok, status } = await fetchFn(`${feedUrl}/${file}`, { method: 'HEAD', signal });
      if (ok) return;
      failure = `HTTP ${status}`;
      if (status < 500) break;
    } catch (error) {
      failure = formatErrorWithCause(error);
    }
  }
  throw new Error(`Update pre-flight check failed: ${failure}`);
}
