// What the scripted agent remembers of signing in and of trust. The double of the web API reads it too, as a server
// knows the keys and tokens that it has handed out.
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
  /** How somebody signed in; null after a sign-out. */
  method?: string | null;
  org?: { id: string; name: string };
  region?: string;
  /** Handed out since the last sign-in. */
  apiKey?: string;
  tokens?: string[];
  trust?: Record<string, boolean>;
}

const accountFile = (home?: string) => join(agentDir(home), 'scripted-agent.json');

export const readAccount = () => readJson(accountFile()) as AccountFile;
export const changeAccount = (change: AccountFile, home?: string): void => changeJson(accountFile(home), { ...change });

/** A new token of the single sign-on; nothing while nobody is signed in that way. */
export function handOutToken(): string | undefined {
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

/** A member that is given without a value goes. Others read the file meanwhile, so it is replaced whole. */
export function changeJson(file: string, change: Record<string, unknown>): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(`${file}.${process.pid}`, JSON.stringify({ ...readJson(file), ...change }), { mode: 0o600 });
  renameSync(`${file}.${process.pid}`, file);
}
