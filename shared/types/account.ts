// The signed-in user, the organization, and the credentials for the Norvex web API.

export interface UserProfile {
  id: string;
  email: string;
  /** Empty if the account has no name. */
  name: string;
}

export interface Organization {
  id: string;
  name: string;
}

/** A secret. It must never appear in the page, a log or a message. */
export type Credential =
  | { type: 'apiKey'; key: string }
  | { type: 'oauth'; token: string; orgId: string; region?: string };

export interface CredentialSource {
  /** Short label for log messages. */
  readonly source: string;
  current(): Promise<Credential | undefined>;
  /** Clears the cache, so that the next call of `current` determines the credential again. */
  invalidate?(): void;
}
