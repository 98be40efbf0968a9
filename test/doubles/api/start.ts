// Runs the double of the web API for a test or a measurement.
import path from 'node:path';
import { readJsonLines } from '@/test/support/jsonLines';
import { replaceScript, type ServingDouble, serveDouble } from '../serve';
import type { ApiScript, RecordedRequest } from './script';

/** Pass its `url` as VEXEL_TEST_NORVEX_API_URL. */
export interface ApiDouble extends ServingDouble {
  /** Takes effect with the next request. */
  setScript(script: ApiScript): void;
  requests(): RecordedRequest[];
}

/** `dir` contains its script and record. `home` is that of the scripted agent, whose keys and tokens it accepts. */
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
