import { formatDuration } from '@/ui/foundation/kit/time';

/** How long something took, as a phrase that follows "Worked" or "Thought". Undefined if the duration isn't known. */
export function durationPhrase(durationMs: number | undefined): string | undefined {
  if (durationMs === undefined || !Number.isFinite(durationMs) || durationMs < 0) return undefined;
  return durationMs < 1000 ? 'briefly' : `for ${formatDuration(Math.round(durationMs / 1000))}`;
}
