// What the updater remembers between runs: the version that last ran, the version whose download the user cancelled,
// and the failure that the user has already seen.
import { z } from 'zod';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { PlatformStore } from '@/main/core/platformHost';
import { asText } from '@/shared/utils/unknownValues';

const log = createLogger('autoUpdater');

const updateFailureRecordSchema = z.object({
  reason: z.string(),
  /** The version that could not be downloaded or installed, if known. */
  version: z.string().nullable(),
  /** How many times in a row it has occurred. */
  count: z.number(),
});
export type UpdateFailureRecord = z.infer<typeof updateFailureRecordSchema>;

/** If a value can't be stored, the error is logged and updates continue without it. */
export class UpdateRecords {
  constructor(private readonly store: PlatformStore) {}

  getLastKnownVersion(): string | undefined {
    return asText(this.store.get('lastKnownVersion'));
  }

  setLastKnownVersion(version: string): void {
    this.write('lastKnownVersion', version, 'failed to persist app version:');
  }

  getLastCancelledVersion(): string | undefined {
    return asText(this.store.get('lastCancelledVersion'));
  }

  setLastCancelledVersion(version: string | undefined): void {
    this.write('lastCancelledVersion', version, 'failed to persist the cancelled version:');
  }

  getUpdateFailureRecord(): UpdateFailureRecord | undefined {
    return updateFailureRecordSchema.safeParse(this.store.get('updateFailureRecord')).data;
  }

  setUpdateFailureRecord(record: UpdateFailureRecord): void {
    this.write('updateFailureRecord', record, 'failed to persist update failure record:');
  }

  /** The next failure is shown again. */
  clearUpdateFailureRecord(): void {
    if (this.store.get('updateFailureRecord') === undefined) return;
    this.write('updateFailureRecord', undefined, 'failed to clear update failure record:');
  }

  private write(key: string, value: unknown, failure: string): void {
    this.store.set(key, value).catch((error: unknown) => log.error(failure, loggedMessage(error)));
  }
}
