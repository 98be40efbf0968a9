// Remembers when the user last dismissed a failure in each session, because the agent's log reports it again after a
// reload.
import { z } from 'zod';
import type { TurnError } from '@/shared/types/turnError';
import { keepStored, readStored } from '../storedRecord';

const STORAGE_PREFIX = 'vexel-dismissed-error:';

export const rememberDismissal = (sessionId: string): void => keepStored(STORAGE_PREFIX + sessionId, Date.now());

export const wasDismissed = (sessionId: string, error: TurnError | undefined): boolean =>
  (readStored(STORAGE_PREFIX + sessionId, z.number()) ?? NaN) >= Date.parse(error?.occurredAt ?? '');
