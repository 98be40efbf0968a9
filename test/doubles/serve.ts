// Runs a double that serves HTTP as a separate process.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { renameSync, writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { bundleDouble } from './bundle';

export interface ServingDouble {
  /** The origin on 127.0.0.1. */
  url: string;
  stop(): Promise<void>;
}

export async function serveDouble(
  name: 'api' | 'feed' | 'ingest' | 'mcp' | 'workspace',
  env: NodeJS.ProcessEnv = {},
  args: string[] = [],
): Promise<ServingDouble> {
  const child = spawn(process.execPath, [await bundleDouble(name), ...args], {
    stdio: ['pipe', 'pipe', 'inherit'],
    env,
  });
  const ended = once(child, 'exit');
  const [url] = (await once(createInterface(child.stdout), 'line')) as [string];
  return {
    url,
    async stop() {
      child.kill();
      await ended;
    },
  };
}

/** Replaces the script of a running double in one step, so that the double never reads an incomplete file. */
export function replaceScript(file: string, script: unknown): void {
  writeFileSync(`${file}.next`, JSON.stringify(script));
  renameSync(`${file}.next`, file);
}
