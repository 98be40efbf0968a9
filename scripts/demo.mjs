// Starts the application with doubles in place of the agent and the web API, and with data and a home of its own
// in .demo/, so that everything can be tried without touching anything. With "--live" the page reloads as you edit.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));
const home = `${root}.demo/home`;

/**
 * The browser of the demo's home on Linux. The scripted agent's sign-in completes by itself, so its address needs no
 * browser, which the machine may lack; every other address goes on to the user's own.
 */
function provideBrowser() {
  const program = `${root}.demo/browser`;
  const quoted = (text = '') => `'${text.replaceAll("'", `'\\''`)}'`;
  const own = ['HOME', 'BROWSER', 'XDG_CONFIG_HOME', 'XDG_DATA_HOME'].map(
    (name) => `${name}=${quoted(process.env[name])}`,
  );
  const script = `case "$1" in https://sign-in.invalid/*) ;; *) ${own.join(' ')} xdg-open "$1" ;; esac`;
  for (const dir of ['.config', '.local/share/applications']) mkdirSync(`${home}/${dir}`, { recursive: true });
  writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  writeFileSync(
    `${home}/.local/share/applications/demo.desktop`,
    `[Desktop Entry]\nType=Application\nName=Demo\nExec=${program} %u\n`,
  );
  writeFileSync(`${home}/.config/mimeapps.list`, '[Default Applications]\nx-scheme-handler/https=demo.desktop\n');
  return program;
}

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
  BROWSER: provideBrowser(),
  XDG_CONFIG_HOME: undefined,
  XDG_DATA_HOME: undefined,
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
