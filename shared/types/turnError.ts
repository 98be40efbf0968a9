// The description of a failed turn, as the user reads it live and when a conversation is opened again.
import { z } from 'zod';
import { asEpochMs } from '@/shared/utils/timestamps';
import { ifUsable, optionalNumber, optionalText } from '@/shared/utils/tolerant';

/** The classes of failure that the interface titles. */
export const TURN_ERROR_KINDS = [
  'budget_exhausted',
  'rate_limit',
  'transport_failure',
  'stream_interrupted',
  'provider_5xx',
  'provider_error',
  'bad_request',
  'content_filter',
  'context_window_exceeded',
  'invalid_request_payload',
  'model_retired',
  'compaction_failed',
  'remote_taken_over',
  'remote_dead',
] as const;
export type TurnErrorKind = (typeof TURN_ERROR_KINDS)[number];

export interface TurnError {
  text: string;
  detail?: string;
  kind?: TurnErrorKind;
  /** Epoch milliseconds after which sending again can succeed. */
  retryAtMs?: number;
  /** ISO time; set only on an error restored from the harness's session log or from the session's record. */
  occurredAt?: string;
}

/** As a session's record holds it. */
export const storedTurnErrorSchema = z.object({
  text: z.string(),
  kind: ifUsable(z.enum(TURN_ERROR_KINDS)),
  retryAtMs: optionalNumber,
  occurredAt: optionalText,
});

/** What an error's structured data says. "auth" exists on the wire, but never becomes a turn error's kind. */
export interface TurnErrorData {
  kind: TurnErrorKind | 'auth';
  retryAtMs?: number;
}

/** Reads `kind` and `retryAtMs`; nothing for a kind that is not known. */
export function parseTurnErrorData(data: unknown): TurnErrorData | undefined {
  if (typeof data !== 'object' || data === null) return undefined;
  const { kind, retryAtMs } = data as { kind?: unknown; retryAtMs?: unknown };
  if (kind !== 'auth' && !(TURN_ERROR_KINDS as readonly unknown[]).includes(kind)) return undefined;
  const retryAt = asEpochMs(retryAtMs);
  return {
    kind: kind as TurnErrorData['kind'],
    ...(retryAt !== undefined && { retryAtMs: retryAt }),
  };
}
