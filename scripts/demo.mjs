// Starts the application with test doubles in place of the agent, the web API, remote workspaces and MCP servers. Its
// data and home folder are in .demo/, so that you can try everything without changing your own files. With "--live" the
// page reloads as you edit. With "--packaged" an installed version runs, and is offered an update.
//
// In package.json, the scripts that start the application use `exec`, so that signals to npm reach this process.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { tsImport } from 'tsx/esm/api';
import { buildApplication, IS_RUNNING, run } from './freshBuild.mjs';
import './systemErrors.mjs';

const root = fileURLToPath(new URL('..', import.meta.url));
const home = `${root}.demo/home`;
const isPackaged = process.argv.includes('--packaged');
/** Prints only errors. */
const isQuiet = process.argv.includes('--quiet');
/** The port must stay the same, because saved servers contain it. */
const MCP_PORT = '47615';

/**
 * Creates the program that the demo uses as the browser on Linux. The machine may not have a real one, and sign-ins
 * don't need it: that of the scripted agent completes by itself, and that of the MCP double needs a single request. All
 * other addresses open in the user's own browser.
 */
function provideBrowser() {
  const program = `${root}.demo/browser`;
  const quoted = (text = '') => `'${text.replaceAll("'", `'\\''`)}'`;
  const own = ['HOME', 'BROWSER', 'XDG_CONFIG_HOME', 'XDG_DATA_HOME'].map(
    (name) => `${name}=${quoted(process.env[name])}`,
  );
  const cases = [
    'https://sign-in.invalid/*) ;;',
    `http://127.0.0.1:*/authorize\\?*) ${quoted(process.execPath)} -e 'fetch(process.argv[1])' "$1" ;;`,
    `*) ${own.join(' ')} xdg-open "$1" ;;`,
  ];
  const script = `case "$1" in ${cases.join(' ')} esac`;
  for (const dir of ['.config', '.local/share/applications']) mkdirSync(`${home}/${dir}`, { recursive: true });
  writeFileSync(program, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  writeFileSync(
    `${home}/.local/share/applications/demo.desktop`,
    `[Desktop Entry]\nType=Application\nName=Demo\nExec=${program} %u\n`,
  );
  writeFileSync(
    `${home}/.config/mimeapps.list`,
    '[Default Applications]\nx-scheme-handler/https=demo.desktop\nx-scheme-handler/http=demo.desktop\n',
  );
  return program;
}

const env = {
  // The key for the display is in the real home.
  XAUTHORITY: `${homedir()}/.Xauthority`,
  // Without this, programs look for the input methods of IBus in the home folder, which the demo replaces.
  IBUS_USE_PORTAL: '1',
  // Offers a choice of regions and organizations at the sign-in. This needs the double of the web API, which a packaged
  // build doesn't use.
  VEXEL_SCRIPT: isPackaged ? '{}' : JSON.stringify({ regions: ['us', 'eu'], sso: 'organizations' }),
  ...process.env,
  HOME: home,
  VEXEL_CLI_PATH: `${root}dist/doubles/harness.js`,
  VEXEL_USER_DATA_DIR: `${root}.demo/data`,
  VEXEL_DESKTOP_CONFIG_DIR: undefined,
  VEXEL_API_KEY: undefined,
  VEXEL_WORKSPACES: `${root}.demo/workspaces`,
  VEXEL_WORKSPACE_SCRIPT: `${root}.demo/workspaces.json`,
  BROWSER: provideBrowser(),
  XDG_CONFIG_HOME: undefined,
  XDG_DATA_HOME: undefined,
};

const { passToRunningInstance } = await tsImport('../shell/chromium/instanceLock.ts', import.meta.url);
if (await passToRunningInstance(env.VEXEL_USER_DATA_DIR, process.argv)) {
  console.log(IS_RUNNING);
  process.exit();
}
const applicationBuilt = buildApplication();
await run(['scripts/build.mjs', 'doubles']);

/** Returns the origin of the double. The double exits with this process. */
async function serve(name, { args = [], ...options } = {}) {
  const stdio = ['pipe', 'pipe', 'inherit'];
  const double = spawn(process.execPath, [`${root}dist/doubles/${name}.js`, ...args], { stdio, env, ...options });
  const [origin] = await once(createInterface(double.stdout), 'line');
  return origin;
}

const [apiOrigin, mcpOrigin, ingestOrigin] = await Promise.all([
  serve('api'),
  serve('mcp', { args: [MCP_PORT] }),
  serve('ingest', { env: { ...env, VEXEL_INGEST_DIR: `${root}.demo/reports` } }),
  // The agents in the workspaces need no sign-in.
  serve('workspace', { env: { ...env, VEXEL_SCRIPT: undefined } }),
]);
env.VEXEL_TEST_NORVEX_API_URL = apiOrigin;
env.VEXEL_TEST_CONNECTOR_ORIGIN = mcpOrigin;
env.VEXEL_TEST_CRASH_DSN = `${ingestOrigin.replace('//', '//public@')}/1`;
env.VEXEL_TEST_ANALYTICS_HOST = ingestOrigin;

const { provideDemoData } = await tsImport('./demoData.ts', import.meta.url);
const { MCP_DOUBLE_TOKEN, REFERENCE_SERVER } = await tsImport('../test/doubles/mcp/facts.ts', import.meta.url);
const { provideConnectorResources } = await tsImport('../test/doubles/connectors/resources.ts', import.meta.url);
const { changeAccount, ORGANIZATIONS } = await tsImport('../test/doubles/harness/accountFile.ts', import.meta.url);
// In a new demo, the user is already signed in.
if (!isPackaged && !existsSync(`${home}/.config/vexel`))
  changeAccount({ method: 'vexel-sso', org: ORGANIZATIONS[0] }, home);
env.VEXEL_TEST_CONNECTOR_RESOURCES = provideConnectorResources(
  `${root}.demo/resources`,
  `${root}dist/doubles/connectors.js`,
);
await provideDemoData({
  home,
  dataDir: `${env.VEXEL_USER_DATA_DIR}/app-data`,
  referenceServer: REFERENCE_SERVER,
  mcpOrigin,
});
// A packaged build only sends reports to the address that it was built with, and the demo builds it without one.
if (!isPackaged && !isQuiet) console.log(`Reports from the application are saved in ${root}.demo/reports`);
if (!isQuiet)
  console.log(`MCP servers to add in the settings:
  local process   command ${REFERENCE_SERVER.command}
                  argument ${REFERENCE_SERVER.args[0]}
  open            ${mcpOrigin}/open
  bearer token    ${mcpOrigin}/bearer   token ${MCP_DOUBLE_TOKEN}
  OAuth           ${mcpOrigin}/oauth
  never responds  ${mcpOrigin}/silent`);

await applicationBuilt;
let server;
if (process.argv.includes('--live')) {
  const { createServer } = await import('vite');
  server = await createServer({ configFile: `${root}vite.config.ts`, server: { host: '127.0.0.1' } });
  await server.listen();
  env.VEXEL_DEV_SERVER_URL = server.resolvedUrls.local[0];
  // Vite's server would end this process immediately and leave the application running.
  process.removeAllListeners('SIGTERM');
}

let command = [process.execPath, `${root}dist/main/main.js`];
if (isPackaged) {
  const { installOlderVersion } = await tsImport('../test/support/packagedApplication.ts', import.meta.url);
  const dir = `${root}.demo/packaged`;
  const script = `${dir}/feed.json`;
  rmSync(dir, { recursive: true, force: true });
  mkdirSync(dir, { recursive: true });
  // Slow enough to see the progress.
  writeFileSync(script, '{ "*": { "bytesPerSecond": 4000000 } }');
  console.log(`Packaging two versions. ${script} controls the update feed.`);
  const feedUrl = await serve('feed', { args: [`${dir}/feed`], env: { ...env, VEXEL_FEED_SCRIPT: script } });
  command = [(await installOlderVersion(dir, feedUrl)).launcher];
}

if (isQuiet) console.log('Opening the window. Say "hello" to the agent, or press Ctrl+C here to quit.');
const app = spawn(command[0], command.slice(1), { stdio: ['inherit', isQuiet ? 'ignore' : 'inherit', 'inherit'], env });
let isEnding = false;
for (const signal of ['SIGINT', 'SIGTERM'])
  process.on(signal, () => {
    isEnding = true;
    if (!app.kill(signal)) process.exit();
  });
app.on('exit', (code) => {
  // The new version that an update has started still uses the feed.
  if (isPackaged && code === 0 && !isEnding) return console.log('The update feed runs until you press Ctrl+C.');
  void server?.close();
  process.exit(code ?? 1);
});
