// Runs a double that serves HTTP as a process of its own.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { bundleDouble } from './bundle';

export interface ServingDouble {
  /** Its origin on 127.0.0.1. */
  url: string;
  stop(): Promise<void>;
}

export async function serveDouble(
  name: 'api' | 'mcp' | 'workspace',
  env: NodeJS.ProcessEnv = {},
): Promise<ServingDouble> {
  const child = spawn(process.execPath, [await bundleDouble(name)], { stdio: ['pipe', 'pipe', 'inherit'], env });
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
