// Starts the application with the scripted agent in place of the real one, and with data and a home of its own
// in .demo/, so that everything can be tried without touching anything. With "--live" the page reloads as you edit.
import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const home = `${root}.demo/home`;
mkdirSync(home, { recursive: true });

const env = {
  // The key to the display lies in the real home.
  XAUTHORITY: `${homedir()}/.Xauthority`,
  ...process.env,
  HOME: home,
  VEXEL_CLI_PATH: `${root}dist/doubles/harness.js`,
  VEXEL_USER_DATA_DIR: `${root}.demo/data`,
  VEXEL_DESKTOP_CONFIG_DIR: undefined,
};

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
