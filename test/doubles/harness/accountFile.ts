// The stored state of sign-ins and trusted folders. The double of the web API reads it too, because a server must know
// the keys and tokens that it has issued.
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { AUTH_METHOD_SSO } from '@/shared/acp/vendor';
import { agentDir } from './log';

export const ORGANIZATIONS = [
  { id: 'org_harbor', name: 'Harbor Works' },
  { id: 'org_lantern', name: 'Lantern Labs' },
] as const;

export interface AccountFile {
  /** The sign-in method; null after a sign-out. */
  method?: string | null;
  org?: { id: string; name: string };
  region?: string;
  /** Issued since the last sign-in. */
  apiKey?: string;
  tokens?: string[];
  trust?: Record<string, boolean>;
}

const accountFile = (home?: string) => join(agentDir(home), 'scripted-agent.json');

export const readAccount = () => readJson(accountFile()) as AccountFile;
export const changeAccount = (change: AccountFile, home?: string): void => changeJson(accountFile(home), { ...change });

/** Returns a new single sign-on token, or undefined if nobody is signed in that way. */
export function issueToken(): string | undefined {
  const { method, tokens = [] } = readAccount();
  if (method !== AUTH_METHOD_SSO) return undefined;
  const token = `scripted-token-${randomUUID()}`;
  changeAccount({ tokens: [...tokens, token] });
  return token;
}

export function readJson(file: string): object {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as object;
  } catch {
    return {};
  }
}

/** Removes fields whose new value is undefined. Replaces the whole file, because others may be reading it. */
export function changeJson(file: string, change: Record<string, unknown>): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(`${file}.${process.pid}`, JSON.stringify({ ...readJson(file), ...change }), { mode: 0o600 });
  renameSync(`${file}.${process.pid}`, file);
}
