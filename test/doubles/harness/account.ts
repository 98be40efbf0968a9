// The signed-in user and the trusted folders. The real agent stores these in its own files, so they
// outlive the process here too.
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import {
  AUTH_METHOD_SSO,
  EXT_GET_PATH_TRUST_METHOD,
  EXT_SET_ONBOARDING_FLAG_METHOD,
  EXT_SET_PATH_TRUST_METHOD,
  EXT_SSO_AWAIT_METHOD,
  EXT_SSO_BEGIN_METHOD,
  EXT_SSO_CANCEL_METHOD,
  EXT_SSO_CREDENTIAL_METHOD,
  EXT_SSO_SELECT_ORG_METHOD,
  type SsoErrorCode,
} from '@/shared/acp/vendor';
import { type AccountFile, changeAccount, changeJson, issueToken, ORGANIZATIONS, readAccount } from './accountFile';
import { agentDir } from './log';
import { INVALID_PARAMS, RpcError, type Params } from './rpc';
import { readScript } from './script';

/**
 * The code goes into the error's `data`, because the JSON-RPC code is the same for all these
 * errors.
 */
const ssoError = (code: SsoErrorCode, message: string) => new RpcError(-32603, message, { code });

/** Changes the agent's own settings, which the application reads too. */
const changeSettings = (change: Record<string, unknown>) =>
  changeJson(process.env.VEXEL_CONFIG_PATH || join(agentDir(), '..', 'config.json'), change);

/** Signs in with another account or signs out, which invalidates the previous key and tokens. */
function changeSignIn({ method, org, region, apiKey }: AccountFile): void {
  // Fields that are undefined here are removed from the stored file, so nothing of the previous
  // account remains. Decisions about trust are not part of the change and survive it.
  changeAccount({ method, org, region, apiKey, tokens: [] });
  changeSettings({ apiKey });
}

/**
 * Sign-ins and trust live in the account file and are read again for each request. Only the single
 * sign-ons in progress are held in memory, so they end with the process.
 */
export class Account {
  /** The single sign-ons in progress. `giveUp` stops waiting for the browser. */
  #flows = new Map<string, { region?: string; giveUp?: () => void }>();

  /**
   * An undefined method means that nobody has signed in or out yet, so the script decides, with
   * true as the default. After a sign-out the stored method is null, and the script no longer
   * matters.
   */
  get signedIn(): boolean {
    const { method } = readAccount();
    return method === undefined ? (readScript().signedIn ?? true) : method !== null;
  }

  signIn(method: string): void {
    changeSignIn({ method, org: ORGANIZATIONS[0], apiKey: `scripted-key-${randomUUID()}` });
  }

  signOut(): void {
    changeSignIn({ method: null });
  }

  #flow(requestId: unknown): string {
    const id = String(requestId);
    if (!this.#flows.has(id)) throw ssoError('SSO_REQUEST_NOT_FOUND', 'This sign-in has ended; start again');
    return id;
  }

  /**
   * The region must be read from the flow before the flow is deleted. After that, the same request
   * id is rejected as not found.
   */
  #complete(requestId: string, org: AccountFile['org'] = ORGANIZATIONS[0]) {
    changeSignIn({ method: AUTH_METHOD_SSO, org, region: this.#flows.get(requestId)?.region });
    this.#flows.delete(requestId);
    return { status: 'authenticated', org };
  }

  readonly requests: Record<string, (params: Params) => unknown> = {
    [EXT_SSO_BEGIN_METHOD]: ({ region }) => {
      const requestId = randomUUID();
      this.#flows.set(requestId, typeof region === 'string' ? { region } : {});
      const authorizeUrl = `https://sign-in.invalid/authorize?request=${requestId}${region ? `&region=${String(region)}` : ''}`;
      return { requestId, authorizeUrl, expiresAt: new Date(Date.now() + 600_000).toISOString() };
    },
    // There are four endings: success with the first organization, a choice of organizations, an
    // account without one, or no ending until the client cancels. In the second case the flow
    // stays in the map, because the request that selects an organization looks it up again.
    [EXT_SSO_AWAIT_METHOD]: async (params) => {
      const requestId = this.#flow(params.requestId);
      const ending = readScript().sso ?? 'authenticated';
      // Simulates the time that the user spends in the browser.
      await new Promise<void>((done, reject) => {
        if (ending !== 'never') setTimeout(done, 800);
        const giveUp = () => reject(ssoError('SSO_REQUEST_NOT_FOUND', 'The sign-in was cancelled'));
        // Stored while the wait is running, so that a cancel request can reject it. If the timer
        // fires later, it has no effect on the settled promise.
        this.#flows.set(requestId, { ...this.#flows.get(requestId), giveUp });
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
    // An unknown id is no error here, and neither is a flow that nobody awaits yet: it is just
    // removed.
    [EXT_SSO_CANCEL_METHOD]: (params) => {
      const requestId = String(params.requestId);
      const giveUp = this.#flows.get(requestId)?.giveUp;
      this.#flows.delete(requestId);
      giveUp?.();
    },
    [EXT_SSO_CREDENTIAL_METHOD]: () => {
      const { org, region } = readAccount();
      // Each call stores one more token and leaves the earlier ones valid. It yields undefined
      // after a sign-in with another method.
      const credential = issueToken();
      if (!credential || !org) throw ssoError('SSO_NOT_AUTHENTICATED', 'Nobody is signed in through single sign-on');
      return {
        credential,
        orgId: org.id,
        orgName: org.name,
        region,
        expiry: new Date(Date.now() + 3_600_000).toISOString(),
      };
    },
    [EXT_SET_ONBOARDING_FLAG_METHOD]: ({ seenAt }) => {
      if (typeof seenAt !== 'string' || !seenAt) throw new RpcError(INVALID_PARAMS, 'seenAt is missing');
      changeSettings({ onboarding: { tavrinOnboardingSeenAt: seenAt } });
    },
    [EXT_GET_PATH_TRUST_METHOD]: ({ path }) => this.#trust(String(path)),
    // The decisions on other folders are copied, because the change replaces the whole `trust`
    // object. Any decision other than "trust" is stored as false.
    [EXT_SET_PATH_TRUST_METHOD]: ({ path, decision }) => {
      changeAccount({ trust: { ...readAccount().trust, [String(path)]: decision === 'trust' } });
      return this.#trust(String(path));
    },
  };

  /** Only folders that contain configuration for the agent need to be trusted. */
  #trust(path: string) {
    const decided = readAccount().trust?.[path];
    const risky = [
      ...(existsSync(join(path, '.vexel', 'skills')) ? ['skills'] : []),
      ...(existsSync(join(path, '.vexel', 'mcp.json')) ? ['project_config'] : []),
    ];
    const trusted = decided ?? risky.length === 0;
    return { trusted, blocked: trusted ? [] : risky, decisionSource: decided === undefined ? null : 'user' };
  }
}
