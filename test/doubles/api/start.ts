// Runs the double of the web API for a test or a measurement, as a process of its own.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { readJsonLines } from '@/test/support/jsonLines';
import { bundleDouble } from '../bundle';
import type { ApiScript, RecordedRequest } from './script';

export interface ApiDouble {
  /** To give as VEXEL_TEST_NORVEX_API_URL. */
  url: string;
  /** From the next request on. */
  setScript(script: ApiScript): void;
  requests(): RecordedRequest[];
  stop(): Promise<void>;
}

/** Its script and record lie in `dir`; `home` is the scripted agent's, whose keys and tokens it takes. */
export async function startApi(dir: string, home = dir): Promise<ApiDouble> {
  const script = path.join(dir, 'api-script.json');
  const record = path.join(dir, 'api.jsonl');
  const child = spawn(process.execPath, [await bundleDouble('api')], {
    stdio: ['pipe', 'pipe', 'inherit'],
    env: { HOME: home, VEXEL_API_SCRIPT: script, VEXEL_API_RECORD: record },
  });
  const ended = once(child, 'exit');
  const [url] = (await once(createInterface(child.stdout), 'line')) as [string];
  return {
    url,
    setScript(next) {
      writeFileSync(`${script}.next`, JSON.stringify(next));
      renameSync(`${script}.next`, script);
    },
    requests: () => readJsonLines<RecordedRequest>(record),
    async stop() {
      child.kill();
      await ended;
    },
  };
}
