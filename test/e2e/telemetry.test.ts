// Tests the window's crash reports and usage counts. Without an address, nothing must be sent.
import { writeFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { beforeEach, expect, it } from 'vitest';
import { type IngestDouble, startIngest } from '@/test/doubles/ingest/start';
import { beginChats, button, promptField, send, useChats } from './conversation';

const { dir, start } = useChats();
let ingest: IngestDouble;
beforeEach(async () => {
  ingest = await startIngest(`${dir()}/ingest`);
  return () => ingest.stop();
});

const throwError = (page: Page, message: string) =>
  page.evaluate((text) => void setTimeout(() => Promise.reject(new Error(text))), message);
const errors = () => JSON.stringify(ingest.items('event').map(({ payload }) => payload));
const counted = () =>
  ingest.events().map(({ event, properties }) => [event, properties.distinct_id, properties.Mode].join(' ').trim());
const clients = (page: Page) =>
  page.evaluate(() =>
    performance.getEntriesByType('resource').flatMap(({ name }) => /(crash|analytics)Client/.exec(name)?.[0] ?? []),
  );

it('loads no client and reports nothing without an address', async () => {
  const { page, output } = await start({}, { env: { VEXEL_TEST_CRASH_DSN: 'https://key@elsewhere.example/1' } });
  await throwError(page, 'Nobody hears of it');
  const reply = await page.evaluate(() => globalThis.vexel.sendCrashEnvelope(new Uint8Array([123, 125])));
  expect(reply).toEqual({ ok: true, data: 0 });
  await beginChats(page, 'Hello');
  await page.evaluate(() => new Promise((resolve) => requestIdleCallback(resolve)));
  expect(await clients(page)).toEqual([]);
  expect(output()).not.toContain('[sentry] initialized');
});

it('reports errors from before the client was loaded, and names the user only while signed in', async () => {
  const { page, output } = await start({ signedIn: false }, { env: ingest.env });
  await throwError(page, 'Early, in /home/robin/secret.ts');
  await expect.poll(errors).toContain('Early, in <path>');
  expect(errors()).not.toContain('user_robin');

  await button(page, 'Create a new Vexel API key instead').click();
  await button(page, 'Sign in').click();
  await promptField(page).waitFor();
  await expect.poll(counted).toContain('$identify user_robin');
  await expect.poll(output).toContain('login succeeded');
  await page.evaluate(() => console.warn('Printed in /home/robin/notes.md'));
  await throwError(page, 'Signed in');
  await expect.poll(errors).toContain('Signed in');
  expect(ingest.items('event').at(-1)!.payload).toMatchObject({
    user: { id: 'user_robin', username: 'Robin Vale' },
    contexts: { organization: { organizationId: expect.any(String) } },
  });

  await page.getByTestId('mode-tab-code').click();
  await button(page, 'Open settings').click();
  await page.getByRole('dialog').press('Escape');
  await expect
    .poll(() => counted().filter((event) => !event.startsWith('$')))
    .toEqual([
      'Mode Tab Clicked user_robin code',
      'Button Clicked user_robin',
      'Dialog opened user_robin',
      'Dialog closed user_robin',
    ]);

  await expect.poll(() => JSON.stringify(ingest.items('log'))).toContain('Printed in <path>');

  await page.evaluate('vexel.logout()');
  await promptField(page).waitFor({ state: 'detached' });
  await throwError(page, 'Signed out');
  await expect.poll(errors).toContain('Signed out');
  expect(ingest.items('event').at(-1)!.payload).not.toHaveProperty('user.id');
  expect(ingest.items('event').at(-1)!.payload).not.toHaveProperty('contexts.organization');
  await expect.poll(() => counted().at(-1)).toMatch(/^\$identify [\da-f-]{36}$/);

  await page.addInitScript(() => (document.getElementById = () => null));
  await page.reload();
  await expect.poll(errors).toContain('Root element #root not found');
});

it('counts clicks without the text of a conversation, the path of a file or the name of a project', async () => {
  const { page } = await start({}, { env: ingest.env });
  await page.evaluate((folderPath) => globalThis.vexel.createProject({ name: 'lighthouse', folderPath }), dir());
  await page.reload();
  const plan = `${dir()}/harbour.md`;
  writeFileSync(plan, '');
  await send(page, `The lighthouse is in [the plan](${plan})`);
  await page.getByRole('link', { name: 'the plan' }).last().click();
  await page.keyboard.press('Escape');
  await page.getByRole('navigation').getByRole('tab').click();
  await page.keyboard.press('Control+k');
  await page.keyboard.type('lighthouse');
  await page.locator('[role=option]').click();
  await page.getByTestId('mode-tab-code').click();
  await button(page, 'Collapse lighthouse').click();
  await page.getByRole('button', { name: /^Project: / }).click();
  await page.getByRole('menuitem', { name: 'lighthouse' }).click();
  const clicks = () =>
    ingest.events().flatMap(({ event }) => (/^(Link|Tab|Dropdown Option) Clicked/.test(event) ? [event] : []));
  await expect
    .poll(clicks)
    .toEqual(['Link Clicked', 'Tab Clicked', 'Dropdown Option Clicked', 'Dropdown Option Clicked']);
  expect(JSON.stringify(ingest.events())).not.toMatch(/lighthouse|harbour/);
});
