// Writes the messages of the shell's updater to the application's log.
import { inspect } from 'node:util';
import { plainString } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import type { Updater } from '@/shell/contract';

export function createUpdaterLogger(): NonNullable<Updater['logger']> {
  const log = createLogger('autoUpdater');
  return {
    info: (message) => log.info(toMessage(message)),
    warn: (message) => log.warn(toMessage(message)),
    error: (message) => log.error(toMessage(message)),
    debug: (message) => log.debug(toMessage(message)),
  };
}

function toMessage(value: unknown): string {
  if (value === null || value === undefined) return '';
  if (value instanceof Error) return value.stack || plainString(value);
  const isPlain = typeof value !== 'object' && typeof value !== 'function';
  return isPlain ? plainString(value) : inspect(value, { depth: 4, breakLength: Infinity });
}
