// How cards and runs of work say how long they took.
import { formatDuration } from '@/ui/foundation/kit/time';

/** How long something took, to stand after "Worked" or "Thought"; nothing when that isn't known. */
export function durationPhrase(durationMs: number | undefined): string | undefined {
  if (durationMs === undefined || !Number.isFinite(durationMs) || durationMs < 0) return undefined;
  return durationMs < 1000 ? 'briefly' : `for ${formatDuration(Math.round(durationMs / 1000))}`;
}
