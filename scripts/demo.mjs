// Starts the application with doubles in place of the agent and the web API, and with data and a home of its own
// in .demo/, so that everything can be tried without touching anything. With "--live" the page reloads as you edit.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const home = `${root}.demo/home`;
mkdirSync(home, { recursive: true });

const env = {
  // The key to the display lies in the real home.
  XAUTHORITY: `${homedir()}/.Xauthority`,
  VEXEL_SCRIPT: JSON.stringify({ signedIn: false, regions: ['us', 'eu'], sso: 'organizations' }),
  ...process.env,
  HOME: home,
  VEXEL_CLI_PATH: `${root}dist/doubles/harness.js`,
  VEXEL_USER_DATA_DIR: `${root}.demo/data`,
  VEXEL_DESKTOP_CONFIG_DIR: undefined,
  VEXEL_API_KEY: undefined,
  // Where no browser opens, the last of these takes the address of a single sign-on, which then completes by itself.
  BROWSER: [process.env.BROWSER, 'true'].filter(Boolean).join(':'),
};

// It ends when this process does.
const api = spawn(process.execPath, [`${root}dist/doubles/api.js`], { stdio: ['pipe', 'pipe', 'inherit'], env });
[env.VEXEL_TEST_NORVEX_API_URL] = await once(createInterface(api.stdout), 'line');

let server;
if (process.argv.includes('--live')) {
  const { createServer } = await import('vite');
  server = await createServer({ configFile: `${root}vite.config.ts`, server: { host: '127.0.0.1' } });
  await server.listen();
  env.VEXEL_DEV_SERVER_URL = server.resolvedUrls.local[0];
  // The server would end this process at once, and leave the application behind.
  process.removeAllListeners('SIGTERM');
}

const app = spawn(process.execPath, [`${root}dist/main/main.js`], { stdio: 'inherit', env });
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => app.kill(signal));
app.on('exit', (code) => {
  void server?.close();
  process.exit(code ?? 1);
});
