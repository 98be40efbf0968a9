// Runs the double for crash reports and analytics in a test or a measurement.
import path from 'node:path';
import { readJsonLines } from '@/test/support/jsonLines';
import { replaceScript, type ServingDouble, serveDouble } from '../serve';
import type { IngestScript, ReceivedEnvelope, ReceivedEvent, ReceivedItem } from './script';

export interface IngestDouble extends ServingDouble {
  /** The variables that make the application send its reports to the double. */
  env: Record<'VEXEL_TEST_CRASH_DSN' | 'VEXEL_TEST_ANALYTICS_HOST', string>;
  /** Contains the attachments. */
  dir: string;
  /** Takes effect with the next request. */
  setScript(script: IngestScript): void;
  envelopes(): ReceivedEnvelope[];
  /** The items of one type in all envelopes: "event", "feedback", "log", "transaction" and others. */
  items(type: string): ReceivedItem[];
  events(): ReceivedEvent[];
  /** Every request, including the refused ones. */
  requests(): { method: string; url: string }[];
}

/** `dir` contains everything that it receives. */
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
