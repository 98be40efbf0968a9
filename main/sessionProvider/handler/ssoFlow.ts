// The one single sign-on that is under way. It lives in the harness's memory, so a restart must wait for it, also
// between the calls: while the browser opens, and while the user chooses an organization.

type Stage = 'begun' | 'awaited' | 'parked';

/** The longest delay that a timer takes; a longer one would fire at once. */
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

  /** Replaces the flow before. */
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

  /** Nothing for a flow that is tracked no more. */
  advance(requestId: string, stage: Stage): void {
    if (this.flow?.requestId === requestId) this.flow.stage = stage;
  }

  /** Forgets this flow, or whichever is tracked. */
  clear(requestId = this.requestId): void {
    if (requestId !== this.requestId) return;
    clearTimeout(this.flow?.expiry);
    this.flow = undefined;
  }
}
