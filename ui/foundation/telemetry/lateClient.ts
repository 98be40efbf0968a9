// A client that loads after the first paint, or not at all. What it is told before waits for it.
import { afterFirstPaint } from './afterFirstPaint';

/** The latest are worth most. */
const MAX_WAITING = 100;

export class LateClient<Client> {
  /** Null when this run has none. */
  private client: Client | null | undefined;
  private waiting: ((client: Client) => void)[] = [];

  constructor(private readonly name: string) {}

  /** `load` is asked only with settings. Never rejects; null when there will be no client. */
  async start<Settings>(
    reading: Promise<Settings | null>,
    load: (settings: Settings) => Promise<Client>,
  ): Promise<Client | null> {
    let client: Client | null = null;
    try {
      const settings = await reading;
      if (settings !== null) {
        await afterFirstPaint();
        client = await load(settings);
      }
    } catch (error) {
      console.error(`[${this.name}] the client did not start:`, error);
    }
    this.client = client;
    const calls = this.waiting;
    this.waiting = [];
    if (client) for (const call of calls) call(client);
    return client;
  }

  tell(call: (client: Client) => void): void {
    if (this.client) call(this.client);
    else if (this.client === undefined) this.waiting = [...this.waiting.slice(1 - MAX_WAITING), call];
  }
}
