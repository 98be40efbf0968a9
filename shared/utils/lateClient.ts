// Queues calls for the client of a crash-report or analytics service, which is loaded some time after startup, or
// never.

/** Only the latest calls are kept, because they are the most useful. */
const MAX_WAITING = 200;

export class LateClient<Client> {
  private client: Client | null | undefined;
  private waiting: ((client: Client) => void)[] = [];
  private settle: (client: Client | null) => void = () => {};
  readonly provided = new Promise<Client | null>((resolve) => (this.settle = resolve));

  /** Pass null if there is no client. */
  provide(client: Client | null): void {
    this.client = client;
    const calls = this.waiting;
    this.waiting = [];
    if (client) for (const call of calls) call(client);
    this.settle(client);
  }

  call(call: (client: Client) => void): void {
    if (this.client) call(this.client);
    else if (this.client === undefined) this.waiting = [...this.waiting.slice(1 - MAX_WAITING), call];
  }
}
