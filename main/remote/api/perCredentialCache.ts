// A small cache whose entries belong to one credential. They are removed when the user's credential changes.
import { createHash } from 'node:crypto';
import { SharedRuns } from '@/main/core/sharedRuns';
import type { Credential, CredentialSource } from '@/shared/types/account';

export interface CacheLoad<T> {
  value: T | undefined;
  /** True only for the one call that added the value to the cache. */
  stored: boolean;
}

export class PerCredentialCache<T> {
  private readonly entries = new Map<string, T>();
  private readonly loads = new SharedRuns<CacheLoad<T>>();
  /** Fingerprint of the credential that the entries belong to. */
  private epoch: string | undefined;

  constructor(private readonly credentials: CredentialSource) {}

  /** Simultaneous calls for the same key run the loader once. Missing values and failures are not cached. */
  async load(key: string, loader: () => Promise<T | undefined>): Promise<CacheLoad<T>> {
    const fingerprint = await this.advance();
    if (this.entries.has(key)) return { value: this.entries.get(key), stored: false };
    const loadKey = `${fingerprint}\0${key}`;
    const isJoining = this.loads.has(loadKey);
    const { value, stored } = await this.loads.join(loadKey, () => this.loadAndStore(fingerprint, key, loader));
    return { value, stored: stored && !isJoining };
  }

  /** Removes all entries, so that they are loaded again even for the same credential. */
  clear(): void {
    this.entries.clear();
  }

  private async loadAndStore(
    fingerprint: string,
    key: string,
    loader: () => Promise<T | undefined>,
  ): Promise<CacheLoad<T>> {
    const value = await loader();
    if ((await this.advance()) !== fingerprint || value === undefined) return { value, stored: false };
    this.entries.set(key, value);
    return { value, stored: true };
  }

  private async advance(): Promise<string> {
    const seed = credentialFingerprintSeed(await this.credentials.current());
    const fingerprint = createHash('sha256').update(seed).digest('hex');
    if (fingerprint !== this.epoch) this.entries.clear();
    this.epoch = fingerprint;
    return fingerprint;
  }
}

function credentialFingerprintSeed(credential: Credential | undefined): string {
  if (!credential) return '';
  return credential.type === 'apiKey' ? `apiKey\0${credential.key}` : `oauth\0${credential.token}\0${credential.orgId}`;
}
