// Describes why a turn failed, both live and when a conversation is opened again.
import { z } from 'zod';
import { asEpochMs } from '@/shared/utils/timestamps';
import { ifUsable, optionalNumber, optionalText } from '@/shared/utils/tolerant';

/** The types of failure that have their own title in the UI. */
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
  /** ISO time. Only set if the error was restored from the agent's log or from the session's record. */
  occurredAt?: string;
}

/** A turn error as stored in a session's record. */
export const storedTurnErrorSchema = z.object({
  text: z.string(),
  kind: ifUsable(z.enum(TURN_ERROR_KINDS)),
  retryAtMs: optionalNumber,
  occurredAt: optionalText,
});

/** The structured data of an error. "auth" is part of the protocol, but never used for a turn error. */
export interface TurnErrorData {
  kind: TurnErrorKind | 'auth';
  retryAtMs?: number;
}

/** Reads `kind` and `retryAtMs`. Returns undefined if the kind is unknown. */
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
