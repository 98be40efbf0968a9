// Who is signed in, for which organization, and with what the Norvex web API is asked.

export interface UserProfile {
  id: string;
  email: string;
  /** Empty when the account has none. */
  name: string;
}

export interface Organization {
  id: string;
  name: string;
}

/** A secret: it never reaches the page, a log or a message. */
export type Credential =
  | { type: 'apiKey'; key: string }
  | { type: 'oauth'; token: string; orgId: string; region?: string };

export interface CredentialSource {
  /** A short label for the log. */
  readonly source: string;
  current(): Promise<Credential | undefined>;
  /** Drops what is cached, so that the next `current` resolves afresh. */
  invalidate?(): void;
}
