// Loads a reporting client after the first paint.
import type { LateClient } from '@/shared/utils/lateClient';
import { afterFirstPaint } from './afterFirstPaint';

/** Calls `load` only if there are settings. Never rejects. */
export async function startLateClient<Client, Settings>(
  name: string,
  client: LateClient<Client>,
  reading: Promise<Settings | null>,
  load: (settings: Settings) => Promise<Client>,
): Promise<void> {
  let loaded: Client | null = null;
  try {
    const settings = await reading;
    if (settings !== null) {
      await afterFirstPaint();
      loaded = await load(settings);
    }
  } catch (error) {
    console.error(`[${name}] the client did not start:`, error);
  }
  client.provide(loaded);
}
