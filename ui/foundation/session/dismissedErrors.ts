// When the user last dismissed a failure in each session. The agent's log tells the failure again to every new page.
import { z } from 'zod';
import type { TurnError } from '@/shared/types/turnError';
import { keepStored, readStored } from '../storedRecord';

const STORAGE_KEY = 'vexel-dismissed-errors';
/** So many sessions are remembered, the latest ones. */
const KEPT_COUNT = 200;

const dismissalsSchema = z.array(z.object({ sessionId: z.string(), at: z.number() }));

const readDismissals = () => readStored(STORAGE_KEY, dismissalsSchema) ?? [];

export function rememberDismissal(sessionId: string): void {
  const others = readDismissals().filter((dismissal) => dismissal.sessionId !== sessionId);
  keepStored(STORAGE_KEY, [...others, { sessionId, at: Date.now() }].slice(-KEPT_COUNT));
}

export const wasDismissed = (sessionId: string, error: TurnError | undefined): boolean =>
  readDismissals().some((one) => one.sessionId === sessionId && one.at >= Date.parse(error?.occurredAt ?? ''));
