// Runs the double of the crash-report and analytics services for a test or a measurement.
import path from 'node:path';
import { readJsonLines } from '@/test/support/jsonLines';
import { replaceScript, type ServingDouble, serveDouble } from '../serve';
import type { IngestScript, ReceivedEnvelope, ReceivedEvent, ReceivedItem } from './script';

export interface IngestDouble extends ServingDouble {
  /** What makes the application report to it. */
  env: Record<'VEXEL_TEST_CRASH_DSN' | 'VEXEL_TEST_ANALYTICS_HOST', string>;
  /** Holds the attachments. */
  dir: string;
  /** From the next request on. */
  setScript(script: IngestScript): void;
  envelopes(): ReceivedEnvelope[];
  /** The items of one type, of all envelopes: "event", "feedback", "log", "transaction" and others. */
  items(type: string): ReceivedItem[];
  events(): ReceivedEvent[];
  /** Every request, the refused ones too. */
  requests(): { method: string; url: string }[];
}

/** What it receives lies in `dir`. */
export async function startIngest(dir: string): Promise<IngestDouble> {
  const double = await serveDouble('ingest', { VEXEL_INGEST_DIR: dir });
  const script = path.join(dir, 'script.json');
  const envelopes = () => readJsonLines<ReceivedEnvelope>(path.join(dir, 'envelopes.jsonl'));
  return {
    ...double,
    dir,
    env: {
      VEXEL_TEST_CRASH_DSN: double.url.replace('//', '//public@') + '/1',
      VEXEL_TEST_ANALYTICS_HOST: double.url,
    },
    setScript: (next) => replaceScript(script, next),
    envelopes,
    items: (type) => envelopes().flatMap(({ items }) => items.filter(({ headers }) => headers.type === type)),
    events: () => readJsonLines<ReceivedEvent>(path.join(dir, 'events.jsonl')),
    requests: () => readJsonLines<{ method: string; url: string }>(path.join(dir, 'requests.jsonl')),
  };
}
