// Who is signed in and which folders are trusted. The real agent keeps this in its own files, so it
// outlives the process here too.
import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  EXT_GET_PATH_TRUST_METHOD,
  EXT_SET_PATH_TRUST_METHOD,
  EXT_SSO_AWAIT_METHOD,
  EXT_SSO_BEGIN_METHOD,
  EXT_SSO_CANCEL_METHOD,
  EXT_SSO_CREDENTIAL_METHOD,
  EXT_SSO_SELECT_ORG_METHOD,
  type SsoErrorCode,
} from '@/shared/acp/vendor';
import { agentDir } from './log';
import { RpcError, type Params } from './rpc';
import { readScript } from './script';

interface Stored {
  method?: string | null;
  org?: { id: string; name: string };
  trust?: Record<string, boolean>;
}

const ORGANIZATIONS = [
  { id: 'org_harbor', name: 'Harbor Works' },
  { id: 'org_lantern', name: 'Lantern Labs' },
];

const ssoError = (code: SsoErrorCode, message: string) => new RpcError(-32603, message, { code });

export class Account {
  /** Single sign-ons that were begun; each holds how to give up waiting for the browser. */
  #flows = new Map<string, (() => void) | undefined>();

  get #file() {
    return join(agentDir(), 'scripted-agent.json');
  }

  #read(): Stored {
    try {
      return JSON.parse(readFileSync(this.#file, 'utf8')) as Stored;
    } catch {
      return {};
    }
  }

  #write(change: Stored): void {
    mkdirSync(agentDir(), { recursive: true });
    writeFileSync(this.#file, JSON.stringify({ ...this.#read(), ...change }));
  }

  get signedIn(): boolean {
    const { method } = this.#read();
    return method === undefined ? (readScript().signedIn ?? true) : method !== null;
  }

  signIn(method: string): void {
    this.#write({ method });
  }

  signOut(): void {
    this.#write({ method: null });
  }

  #flow(requestId: unknown): string {
    const id = String(requestId);
    if (!this.#flows.has(id)) throw ssoError('SSO_REQUEST_NOT_FOUND', 'This sign-in has ended; start again');
    return id;
  }

  #complete(requestId: string, org: { id: string; name: string } = { id: 'org_harbor', name: 'Harbor Works' }) {
    this.#flows.delete(requestId);
    this.#write({ method: 'vexel-sso', org });
    return { status: 'authenticated', org };
  }

  readonly requests: Record<string, (params: Params) => unknown> = {
    [EXT_SSO_BEGIN_METHOD]: ({ region }) => {
      const requestId = randomUUID();
      this.#flows.set(requestId, undefined);
      const authorizeUrl = `https://sign-in.invalid/authorize?request=${requestId}${region ? `&region=${String(region)}` : ''}`;
      return { requestId, authorizeUrl, expiresAt: new Date(Date.now() + 600_000).toISOString() };
    },
    [EXT_SSO_AWAIT_METHOD]: async (params) => {
      const requestId = this.#flow(params.requestId);
      const ending = readScript().sso ?? 'authenticated';
      // The time that the person spends in the browser.
      await new Promise<void>((done, reject) => {
        if (ending !== 'never') setTimeout(done, 800);
        this.#flows.set(requestId, () => reject(ssoError('SSO_REQUEST_NOT_FOUND', 'The sign-in was cancelled')));
      });
      if (ending === 'no organizations')
        throw ssoError('SSO_NO_ORGANIZATIONS', 'This account belongs to no organization');
      if (ending === 'organizations') return { status: 'org_selection_required', organizations: ORGANIZATIONS };
      return this.#complete(requestId);
    },
    [EXT_SSO_SELECT_ORG_METHOD]: (params) => {
      const requestId = this.#flow(params.requestId);
      const org = ORGANIZATIONS.find(({ id }) => id === params.orgId);
      if (!org) throw ssoError('SSO_UNKNOWN_ORG', 'No such organization');
      return this.#complete(requestId, org);
    },
    [EXT_SSO_CANCEL_METHOD]: (params) => {
      const requestId = String(params.requestId);
      const giveUp = this.#flows.get(requestId);
      this.#flows.delete(requestId);
      giveUp?.();
    },
    [EXT_SSO_CREDENTIAL_METHOD]: () => {
      const { method, org } = this.#read();
      if (!method?.startsWith('vexel-sso') || !org)
        throw ssoError('SSO_NOT_AUTHENTICATED', 'Nobody is signed in through single sign-on');
      return {
        credential: 'scripted-credential',
        orgId: org.id,
        orgName: org.name,
        expiry: new Date(Date.now() + 3_600_000).toISOString(),
      };
    },
    [EXT_GET_PATH_TRUST_METHOD]: ({ path }) => this.#trust(String(path)),
    [EXT_SET_PATH_TRUST_METHOD]: ({ path, decision }) => {
      this.#write({ trust: { ...this.#read().trust, [String(path)]: decision === 'trust' } });
      return this.#trust(String(path));
    },
  };

  /** A folder needs trust only for what it brings along to configure the agent. */
  #trust(path: string) {
    const decided = this.#read().trust?.[path];
    const risky = [
      ...(existsSync(join(path, '.vexel', 'skills')) ? ['skills'] : []),
      ...(existsSync(join(path, '.vexel', 'mcp.json')) ? ['project_config'] : []),
    ];
    const trusted = decided ?? risky.length === 0;
    return { trusted, blocked: trusted ? [] : risky, decisionSource: decided === undefined ? null : 'user' };
  }
}
