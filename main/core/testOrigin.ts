// Lets tests and the demo put a server on this machine in the place of a service.
import { IS_PACKAGED } from '@/shared/constants/build';
import { createLogger } from './logging';

const log = createLogger('testOrigin');

export const LOOPBACK_HOSTS = new Set(['127.0.0.1', '[::1]', 'localhost']);

const warnedOf = new Set<string>();

/** The origin that the variable names. Credentials go there, so it must be on this machine. */
export function testOrigin(variable: string): string | undefined {
  const value = process.env[variable];
  if (IS_PACKAGED || !value) return undefined;
  const url = URL.canParse(value) ? new URL(value) : undefined;
  if (url && /^https?:$/.test(url.protocol) && LOOPBACK_HOSTS.has(url.hostname)) return url.origin;
  if (!warnedOf.has(value)) log.warn(`${variable} is ignored: it must name a loopback origin`);
  warnedOf.add(value);
  return undefined;
}
