// Starts the application with doubles in place of the agent, the web API, remote workspaces and MCP servers, and with
// data and a home of its own in .demo/, so that everything can be tried without touching anything.
// With "--live" the page reloads as you edit. With "--packaged" an installed version runs, and is offered a newer one.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { tsImport } from 'tsx/esm/api';
import { provideDemoData } from './demoData.mjs';
import { buildApplication, IS_RUNNING, run } from './freshBuild.mjs';

// A full disk or a folder that may not be written is no fault in this script, so its stack would help nobody.
process.on('uncaughtException', (error) => {
  console.error(error.syscall ? `The demo cannot go on: ${error.message}` : error);
  process.exit(1);
});

const root = fileURLToPath(new URL('..', import.meta.url));
const home = `${root}.demo/home`;
const isPackaged = process.argv.includes('--packaged');
/** Prints only what goes wrong. */
const isQuiet = process.argv.includes('--quiet');
/** The same at every start, since saved servers name it. */
const MCP_PORT = '47615';

/**
 * The browser of the demo's home on Linux. The scripted agent's sign-in completes by itself, and that of the MCP
 * double with one request, so their addresses need no browser, which the machine may lack. Every other address goes on
 * to the user's own.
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
  // The key to the display lies in the real home.
  XAUTHORITY: `${homedir()}/.Xauthority`,
  // A packaged build knows no stand-in for the web API, against which a sign-in could complete.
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

const { handOver } = await tsImport('../shell/chromium/instanceLock.ts', import.meta.url);
if (await handOver(env.VEXEL_USER_DATA_DIR, { argv: process.argv, cwd: process.cwd() })) {
  console.log(IS_RUNNING);
  process.exit();
}
const applicationBuilt = buildApplication();
await run(['scripts/build.mjs', 'doubles']);

/** Gives the double's origin. It ends when this process does. */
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
  // The agents there need no signing in.
  serve('workspace', { env: { ...env, VEXEL_SCRIPT: undefined } }),
]);
env.VEXEL_TEST_NORVEX_API_URL = apiOrigin;
env.VEXEL_TEST_CONNECTOR_ORIGIN = mcpOrigin;
env.VEXEL_TEST_CRASH_DSN = `${ingestOrigin.replace('//', '//public@')}/1`;
env.VEXEL_TEST_ANALYTICS_HOST = ingestOrigin;

const { MCP_DOUBLE_TOKEN, REFERENCE_SERVER } = await tsImport('../test/doubles/mcp/facts.ts', import.meta.url);
const { provideConnectorResources } = await tsImport('../test/doubles/connectors/resources.ts', import.meta.url);
const { changeAccount, ORGANIZATIONS } = await tsImport('../test/doubles/harness/accountFile.ts', import.meta.url);
// The first demo begins as if somebody had signed in before.
if (!isPackaged && !existsSync(`${home}/.config/vexel`))
  changeAccount({ method: 'vexel-sso', org: ORGANIZATIONS[0] }, home);
env.VEXEL_TEST_CONNECTOR_RESOURCES = provideConnectorResources(
  `${root}.demo/resources`,
  `${root}dist/doubles/connectors.js`,
);
provideDemoData({ home, dataDir: `${env.VEXEL_USER_DATA_DIR}/app-data`, referenceServer: REFERENCE_SERVER, mcpOrigin });
// A packaged build heeds only the address that it was built with, and this one has none.
if (!isPackaged && !isQuiet) console.log(`What the application reports is kept in ${root}.demo/reports`);
if (!isQuiet)
  console.log(`MCP servers to add in the settings:
  local process   command ${REFERENCE_SERVER.command}
                  argument ${REFERENCE_SERVER.args[0]}
  open            ${mcpOrigin}/open
  bearer token    ${mcpOrigin}/bearer   token ${MCP_DOUBLE_TOKEN}
  OAuth           ${mcpOrigin}/oauth
  never answers   ${mcpOrigin}/silent`);

await applicationBuilt;
let server;
if (process.argv.includes('--live')) {
  const { createServer } = await import('vite');
  server = await createServer({ configFile: `${root}vite.config.ts`, server: { host: '127.0.0.1' } });
  await server.listen();
  env.VEXEL_DEV_SERVER_URL = server.resolvedUrls.local[0];
  // The server would end this process at once, and leave the application behind.
  process.removeAllListeners('SIGTERM');
}

let command = [process.execPath, `${root}dist/main/main.js`];
if (isPackaged) {
  const { installOlderVersion } = await tsImport('../test/support/packagedApplication.ts', import.meta.url);
  const dir = `${root}.demo/packaged`;
  const script = `${dir}/feed.json`;
  rmSync(dir, { recursive: true, force: true });
  mkdirSync(dir, { recursive: true });
  // So slow that the progress shows.
  writeFileSync(script, '{ "*": { "bytesPerSecond": 4000000 } }');
  console.log(`Packaging two versions. How the update feed answers stands in ${script}`);
  const feedUrl = await serve('feed', { args: [`${dir}/feed`], env: { ...env, VEXEL_FEED_SCRIPT: script } });
  command = [(await installOlderVersion(dir, feedUrl)).launcher];
}

const app = spawn(command[0], command.slice(1), { stdio: ['inherit', isQuiet ? 'ignore' : 'inherit', 'inherit'], env });
let isEnding = false;
for (const signal of ['SIGINT', 'SIGTERM'])
  process.on(signal, () => {
    isEnding = true;
    if (!app.kill(signal)) process.exit();
  });
app.on('exit', (code) => {
  // The version that an update has started still looks at the feed.
  if (isPackaged && code === 0 && !isEnding) return console.log('The update feed is there until you press Ctrl+C.');
  void server?.close();
  process.exit(code ?? 1);
});
