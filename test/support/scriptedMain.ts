// Runs the whole main process for each test of a file, with the double of the web API and an agent
// whose script can change.
import path from 'node:path';
import { afterEach, vi } from 'vitest';
import { type ApiDouble, startApi } from '@/test/doubles/api/start';
import type { Script } from '@/test/doubles/harness/script';
import type { Step } from '@/test/doubles/harness/steps';
import { replaceScript } from '@/test/doubles/serve';
import { readJsonLines } from './jsonLines';
import { type MainProcess, startMainProcess } from './mainProcess';
import { useTempDir } from './tempDir';

interface Received {
  pid: number;
  method?: string;
  params?: Record<string, unknown>;
}

/** Call this once per file. */
export function useScriptedMain() {
  const dir = useTempDir();
  let running: { main: MainProcess; api: ApiDouble } | undefined;
  afterEach(async () => {
    await running?.main.stop();
    await running?.api.stop();
    vi.unstubAllEnvs();
  });

  const scriptFile = () => path.join(dir(), 'script.json');
  const setScript = (script: Script) => replaceScript(scriptFile(), { delayMs: 0, ...script });

  async function start(script: Script = {}) {
    const api = await startApi(dir());
    vi.stubEnv('VEXEL_TEST_NORVEX_API_URL', api.url);
    vi.stubEnv('VEXEL_API_KEY', '');
    const main = await startMainProcess(dir());
    running = { main, api };
    setScript(script);
    process.env.VEXEL_SCRIPT = scriptFile();

    const { sessionId } = await main.ask('newSession', undefined, 'chat', { isWorktree: false });
    const send = (prompt: string | Step[]) => {
      const text = typeof prompt === 'string' ? prompt : `/script ${JSON.stringify(prompt)}`;
      return main.ask('send', { text }, { permissionMode: 'default', modelId: '', cwd: '', scope: 'chat' }, sessionId);
    };
    return { ...main, api, send };
  }

  /** Returns the messages with these methods that the agent processes received, in order. */
  const received = (...methods: string[]) =>
    readJsonLines<Received>(path.join(dir(), 'record')).filter(({ method = '' }) => methods.includes(method));

  return { dir, start, setScript, received };
}
