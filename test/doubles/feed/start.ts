// Runs the double of the update feed for a test or a measurement.
import path from 'node:path';
import { readJsonLines } from '@/test/support/jsonLines';
import { replaceScript, type ServingDouble, serveDouble } from '../serve';
import type { FeedScript } from './script';

export interface FeedDouble extends ServingDouble {
  /** Takes effect with the next request. */
  setScript(script: FeedScript): void;
  /** For example `GET latest-linux.yml`. */
  requests(): string[];
}

/** Serves `folder`. `dir` contains its script and record. */
export async function startFeed(folder: string, dir: string): Promise<FeedDouble> {
  const script = path.join(dir, 'feed-script.json');
  const record = path.join(dir, 'feed.jsonl');
  return {
    ...(await serveDouble('feed', { VEXEL_FEED_SCRIPT: script, VEXEL_FEED_RECORD: record }, [folder])),
    setScript: (next) => replaceScript(script, next),
    requests: () => readJsonLines<string>(record),
  };
}
