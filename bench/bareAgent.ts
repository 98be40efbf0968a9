// Runs the scripted agent without the application, as the baseline for measurements that involve the agent.
import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { SCRIPTED_AGENT } from '@/test/e2e/application';

/** Sends one request and waits for its response. `onLine` receives the lines that arrive before it. */
export type Ask = (method: string, params: object, onLine?: (line: string) => void) => Promise<Record<string, unknown>>;

/** Starts and initialises the agent, and ends it when `work` is done. */
export async function withBareAgent<T>(home: string, work: (ask: Ask) => Promise<T>): Promise<T> {
  const agent = spawn(SCRIPTED_AGENT, ['--mode', 'acp'], {
    env: { PATH: process.env.PATH, HOME: home },
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const lines = createInterface(agent.stdout)[Symbol.asyncIterator]();
  let id = 0;
  const ask: Ask = async (method, params, onLine) => {
    agent.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id: ++id, method, params })}\n`);
    const mark = `"id":${id},`;
    for (let next = await lines.next(); !next.done; next = await lines.next()) {
      if (next.value.includes(mark)) return JSON.parse(next.value).result;
      onLine?.(next.value);
    }
    throw new Error(`The agent exited without a response to ${method}.`);
  };
  try {
    await ask('initialize', { protocolVersion: 1, clientCapabilities: {} });
    return await work(ask);
  } finally {
    agent.kill('SIGKILL');
  }
}
