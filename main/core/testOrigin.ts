// Lets tests and the demo replace a service with a server on this machine.
import { IS_PACKAGED } from '@/shared/constants/build';
import { createLogger } from './logging';

const log = createLogger('testOrigin');

export const LOOPBACK_HOSTS = new Set(['127.0.0.1', '[::1]', 'localhost']);

const warnedAbout = new Set<string>();

/** Returns the origin that the variable contains. It must be on this machine, because credentials are sent to it. */
export function testOrigin(variable: string): string | undefined {
  const value = process.env[variable];
  if (IS_PACKAGED || !value) return undefined;
  const url = URL.canParse(value) ? new URL(value) : undefined;
  if (url && /^https?:$/.test(url.protocol) && LOOPBACK_HOSTS.has(url.hostname)) return url.origin;
  if (!warnedAbout.has(value)) log.warn(`${variable} is ignored: it must name a loopback origin`);
  warnedAbout.add(value);
  return undefined;
}
