// Tracks the single sign-on that is in progress. The agent keeps it in memory, so a restart must wait for it, even
// between the calls: while the browser opens, and while the user chooses an organization.

type Stage = 'begun' | 'awaited' | 'parked';

/** The longest delay that `setTimeout` supports; a longer one would fire immediately. */
const MAX_TIMER_MS = 2 ** 31 - 1;

export class SsoFlow {
  private flow: { requestId: string; stage: Stage; expiry: NodeJS.Timeout | undefined } | undefined;

  constructor(private readonly onExpired: () => void) {}

  get requestId(): string | undefined {
    return this.flow?.requestId;
  }

  hasUnawaitedSsoRequest(): boolean {
    return this.flow?.stage === 'begun';
  }

  hasLiveSsoOrgSelection(): boolean {
    return this.flow?.stage === 'parked';
  }

  /** Replaces the previous flow. */
  track(requestId: string, expiresAt: string): void {
    this.clear();
    const expire = () => {
      this.clear();
      this.onExpired();
    };
    const left = Math.max(0, Date.parse(expiresAt) - Date.now());
    const expiry = left <= MAX_TIMER_MS ? setTimeout(expire, left).unref() : undefined;
    this.flow = { requestId, stage: 'begun', expiry };
  }

  /** Does nothing if the flow is no longer tracked. */
  advance(requestId: string, stage: Stage): void {
    if (this.flow?.requestId === requestId) this.flow.stage = stage;
  }

  /** Forgets the flow with this id, or the tracked one if no id is given. */
  clear(requestId = this.requestId): void {
    if (requestId !== this.requestId) return;
    clearTimeout(this.flow?.expiry);
    this.flow = undefined;
  }
}
