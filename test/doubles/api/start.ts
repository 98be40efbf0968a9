// Runs the double of the web API for a test or a measurement.
import path from 'node:path';
import { readJsonLines } from '@/test/support/jsonLines';
import { replaceScript, type ServingDouble, serveDouble } from '../serve';
import type { ApiScript, RecordedRequest } from './script';

/** Its `url` is to be given as VEXEL_TEST_NORVEX_API_URL. */
export interface ApiDouble extends ServingDouble {
  /** From the next request on. */
  setScript(script: ApiScript): void;
  requests(): RecordedRequest[];
}

/** Its script and record lie in `dir`; `home` is the scripted agent's, whose keys and tokens it takes. */
export async function startApi(dir: string, home = dir): Promise<ApiDouble> {
  const script = path.join(dir, 'api-script.json');
  const record = path.join(dir, 'api.jsonl');
  return {
    ...(await serveDouble('api', {
      HOME: home,
      VEXEL_API_SCRIPT: script,
      VEXEL_API_RECORD: record,
      VEXEL_WORKSPACES: path.join(dir, 'workspaces'),
    })),
    setScript: (next) => replaceScript(script, next),
    requests: () => readJsonLines<RecordedRequest>(record),
  };
}
