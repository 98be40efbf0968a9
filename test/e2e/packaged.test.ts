// The application as users install it: packaged, unpacked into a folder, and started without the checkout.
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { APP_NAME } from '@/shared/constants/app';
import { startPage } from '@/shell/chromium/browserArguments';
import { type FeedDouble, startFeed } from '../doubles/feed/start';
import { installOlderVersion, NEWER_VERSION } from '../support/packagedApplication';
import { useSharedTempDir, useTempDir } from '../support/tempDir';
import { leftovers } from './application';
import { useLaunch } from './useLaunch';
import { button, replyTo, send } from './conversation';

const dir = useTempDir();
const shared = useSharedTempDir();
let feed: FeedDouble;
let installation: Awaited<ReturnType<typeof installOlderVersion>>;

beforeAll(async () => {
  feed = await startFeed(path.join(shared(), 'feed'), shared());
  // The first tests run without an update.
  feed.setScript({ '*': { status: 404 } });
  installation = await installOlderVersion(shared(), feed.url);
});
afterAll(() => feed.stop());

const launch = useLaunch();
const start = (program: string, env = {}) =>
  launch({ dir: dir(), program, env: { VEXEL_CLI_PATH: '/nowhere', ...env } });

test('chats with the agent from the package, and opens links to the application', async () => {
  const link = path.join(dir(), 'vexel');
  symlinkSync(installation.launcher, link);
  const app = await start(link);
  await send(app.page, 'Hello');
  await replyTo(app.page, 'Hello').waitFor();
  // The path contains the link `current`, so that it stays valid after an update.
  const resources = path.join(installation.folder, 'current/resources');
  const config = await app.page.evaluate(() => globalThis.vexel.getConfig());
  expect(config).toMatchObject({
    data: { vexel: { executablePath: expect.stringMatching(new RegExp(`^${resources}/vexel-harness/`)) } },
  });

  const desktop = {
    env: { PATH: process.env.PATH, HOME: app.home, DISPLAY: ':none', VEXEL_USER_DATA_DIR: `${dir()}/data` },
  };
  for (let time = 0; time < 2; time++) execFileSync(path.join(installation.folder, 'install.sh'), desktop);
  execFileSync('xdg-open', ['vexel://oauth/callback?code=1&state=2'], desktop);
  await expect.poll(app.output).toContain('no pending sign-in matches its state');
});

test('contains what its packages need, and the licences of what it consists of', () => {
  const packages = ['@lydell/node-pty', '@sentry/node-cpu-profiler', 'koffi', 'ssh2'];
  const load = `for (const name of ${JSON.stringify(packages)}) require(name)`;
  const current = path.join(installation.folder, 'current');
  const node = path.join(current, `resources/node-bin/linux-${process.arch}/node`);
  execFileSync(node, ['--input-type=commonjs', '--eval', load], { cwd: current, env: {} });
  const npm = path.join(current, 'resources/npm-bin');
  renameSync(path.join(npm, 'npm_deps'), path.join(npm, 'node_modules'));
  const version = execFileSync(node, [path.join(npm, 'bin/npm-cli.js'), '--version'], { env: {}, encoding: 'utf8' });
  renameSync(path.join(npm, 'node_modules'), path.join(npm, 'npm_deps'));
  expect(version).toMatch(/^\d+\./);

  const licences = readFileSync(path.join(current, 'licences.txt'), 'utf8');
  // One name each from the runtime, bundled code, code inside a bundled package, a font, and a package outside the
  // bundles.
  for (const text of ['Node.js contributors', 'Meta Platforms', 'd3-sankey', 'Geist Project Authors', 'Martignène'])
    expect(licences).toContain(text);
});

test('reports a missing agent, and starts from a folder with any name', async () => {
  const folder = path.join(dir(), `It's "50 %" $HOME`);
  // Some disks don't support links. On those, the copy contains folders instead.
  execFileSync('cp', ['-rL', installation.folder, folder]);
  rmSync(path.join(folder, 'current/resources/vexel-harness'), { recursive: true });
  const app = await start(path.join(folder, 'vexel-tavrin'));
  await app.page.getByRole('heading', { name: 'Vexel Tavrin installation is broken' }).waitFor();

  mkdirSync(app.home, { recursive: true });
  execFileSync(path.join(folder, 'install.sh'), { env: { PATH: process.env.PATH, HOME: app.home } });
  const entry = readFileSync(path.join(app.home, '.local/share/applications/vexel-tavrin.desktop'), 'utf8');
  // The entry contains the launcher's path in quotes, with doubled backslashes.
  const inEntry = folder.replace('%', '%%').replace(/["$]/g, String.raw`\\$&`);
  expect(entry).toContain(`\nExec="${inEntry}/vexel-tavrin" %u\n`);
  // On Wayland, Chromium gives the window this name.
  const firstPage = startPage(APP_NAME).replace('data:', '').replaceAll(' ', '_');
  expect(entry).toContain(`\nStartupWMClass=chrome-_${firstPage}-Default\n`);
});

test('downloads the next version in the background, and starts it on request', async () => {
  const app = await start(installation.launcher);
  await send(app.page, 'Hello');
  await replyTo(app.page, 'Hello').waitFor();
  feed.setScript({});
  await button(app.page, 'Open settings').click();
  await button(app.page, 'Updates').click();
  await button(app.page, 'Retry update check').click();
  await app.page.getByText(`→ ${NEWER_VERSION}`).waitFor();
  await button(app.page, 'Install update and restart').waitFor();
  // Close the settings, because they cover the button in the top bar.
  await app.page.keyboard.press('Escape');
  await button(app.page, `Restart to update to v${NEWER_VERSION}`).click();
  expect(await app.ended).toEqual({ code: 0, signal: null });

  const attach = () => app.attach().catch(() => undefined);
  await expect.poll(async () => (app.page = (await attach()) ?? app.page).isClosed()).toBe(false);
  // This notice disappears by itself, so look for it first.
  await app.page.getByText(`Vexel Tavrin has been updated to v${NEWER_VERSION}`).waitFor();
  await replyTo(app.page, 'Hello').waitFor();
  const version = await app.page.evaluate(() => globalThis.vexel.getAppVersion());
  expect(version).toEqual({ ok: true, data: NEWER_VERSION });
  await app.page.close();
  await expect.poll(() => leftovers(installation.folder)).toEqual([]);
});
