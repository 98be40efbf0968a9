// Tests the reports about failures of the main process and of the page, which must not contain any paths.
import { rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { type IngestDouble, startIngest } from '../doubles/ingest/start';
import { useTempDir } from '../support/tempDir';
import { startProcess } from './application';
import { promptField } from './conversation';
import { useLaunch } from './useLaunch';

const dir = useTempDir();
const reports = useTempDir();
let ingest: IngestDouble;
beforeEach(async () => {
  ingest = await startIngest(path.join(reports(), 'ingest'));
});
afterEach(() => ingest.stop());
const launch = useLaunch();

const events = () => ingest.items('event').map(({ payload }) => payload);
const failure = (value: unknown) => ({ exception: { values: [expect.objectContaining({ value })] } });

test('reports an error, a hang and a crash of the page once each, without paths, and no normal exit', async () => {
  const app = await launch({ dir: dir(), env: ingest.env });
  // The page only loads the client for crash reports after the first paint.
  await expect.poll(() => ingest.items('transaction')).toHaveLength(2);
  const traces = ingest.items('transaction').map(({ payload }) => payload as { contexts: { trace: object } });
  expect(traces[1]?.contexts.trace).toMatchObject({ trace_id: Reflect.get(traces[0]!.contexts.trace, 'trace_id') });

  await app.page.evaluate(`setTimeout(() => { throw new Error('no /home/ann/secret.txt') }); 0`);
  const hasFailed = () => events().find((event) => JSON.stringify(event).includes('no <path>'));
  await expect.poll(hasFailed).toMatchObject({
    ...failure('no <path>'),
    release: expect.stringMatching(/^\d/),
    contexts: { memory_snapshot: expect.anything(), app: { app_name: 'Vexel Tavrin' } },
  });

  await promptField(app.page).focus();
  await app.page.evaluate(`setTimeout(() => { const end = Date.now() + 3000; while (Date.now() < end); }); 0`);
  // The report of the hang must not cost anything that the user types in the meantime.
  await app.page.keyboard.type('typed');
  await expect.poll(() => promptField(app.page).textContent()).toBe('typed');
  const hangs = () => events().filter((event) => JSON.stringify(event).includes('ApplicationNotResponding'));
  await expect.poll(hangs).toHaveLength(1);

  const session = await app.page.context().newCDPSession(app.page);
  session.send('Page.crash').catch(() => {});
  await expect.poll(events).toHaveLength(3);
  expect(events().at(-1)).toMatchObject({
    message: `'page' process exited with 'crashed'`,
    tags: { appQuitting: 'false', openWindows: '1' },
  });
  await app.quit();
  expect(events()).toHaveLength(3);
  expect(JSON.stringify(ingest.envelopes())).not.toContain(app.home);
});

test('reports a failed start before the application exits', async () => {
  rmSync(dir(), { recursive: true });
  writeFileSync(dir(), 'a file where the folder should be');
  const env = { ...ingest.env, VEXEL_USER_DATA_DIR: path.join(dir(), 'data') };
  const failed = startProcess({ dir: `${dir()}-home`, env });
  expect(await failed.ended).toEqual({ code: 1, signal: null });
  expect(events()).toEqual([expect.objectContaining(failure(expect.stringContaining('<path>')))]);
});
