// Tests signing in in the real window: the first run, and a sign-in that expires during work.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { ACP_AUTH_ERROR_CODE } from '@/shared/acp/protocol';
import { gateIn } from '@/test/doubles/harness/gate';
import { beginChats, button, promptField, replyTo, send, stopButton, useChats } from './conversation';

const { dir, start, startShared } = useChats();

it('leads the first run from single sign-on to a chat, and the next start straight to the chat', async () => {
  const app = await start({ signedIn: false, regions: ['us', 'eu'], sso: 'organizations' }, { firstRun: true });
  const { page } = app;
  await button(page, 'Region').click();
  await page.getByRole('option', { name: /Europe/ }).click();
  await button(page, 'Sign in with Vexel SSO').click();
  await page.getByText('Select your organization to continue.').waitFor();
  await expect.poll(app.opened).toEqual([expect.stringMatching(/^https:.*region=eu$/)]);
  await page.keyboard.type('LANT');
  await page.keyboard.press('Enter');

  await button(page, 'Continue').click();
  await page.getByRole('checkbox', { name: 'Import skills' }).uncheck();
  await button(page, 'Continue').click();
  // Two applications have a server called "weather".
  await page.getByText('Imported 0 skills and 2 servers — some items could not be brought over:').waitFor();
  await page.getByText('weather — another item with this name was imported').waitFor();
  await button(page, 'Continue').click();
  await page.getByText('Dark', { exact: true }).click();
  await button(page, 'Get started').click();
  await beginChats(page, 'Hello');
  await page.getByTestId('memory-notice-toast').getByText('Auto-memory is on').waitFor();
  expect(await page.evaluate('vexel.getCurrentOrganization()')).toMatchObject({ data: { name: 'Lantern Labs' } });
  await expect.poll(() => readFileSync(path.join(app.home, '.config/vexel/config.json'), 'utf8')).toContain('SeenAt');
  await app.quit();

  const { page: next } = await start({}, { firstRun: true });
  await beginChats(next, 'Again');
  await next.locator('html.dark body[data-memory-notice-check]').waitFor();
  expect(await next.getByTestId('memory-notice-toast').count()).toBe(0);
});

it('signs in after the page was reloaded during a sign-in', async () => {
  const app = await start({ signedIn: false, methods: { authenticate: { never: true } } });
  const { page } = app;
  async function signInWithKey() {
    await button(page, 'Create a new Vexel API key instead').click();
    await button(page, 'Sign in').click();
  }
  await signInWithKey();
  await expect.poll(() => app.received().map(({ method }) => method)).toContain('authenticate');
  await page.reload();
  app.setScript({ signedIn: false });
  await signInWithKey();
  await promptField(page).waitFor();
});

it('keeps the text and the chosen mode of a new chat when another program signs the user out', async () => {
  const { page, home } = await startShared();
  const picker = (text: string) => page.getByRole('button').filter({ hasText: text });
  await promptField(page).fill('/script state');
  await picker('Ask first').click();
  await page.getByRole('menuitem', { name: 'Plan' }).click();
  mkdirSync(path.join(home, '.config/vexel/harness'), { recursive: true });
  writeFileSync(path.join(home, '.config/vexel/harness/scripted-agent.json'), JSON.stringify({ method: null }));
  await page.evaluate("dispatchEvent(new Event('focus'))");
  await button(page, 'Sign in with Vexel SSO').click();
  await promptField(page).press('Enter');
  await page.getByText('"mode": "plan"').waitFor();

  await button(page, 'New chat').click();
  await picker('Ask first').waitFor();
});

it('says why a prompt was returned by an agent that reports a valid sign-in', async () => {
  const app = await startShared();
  const { page } = app;
  await beginChats(page, 'Hello');
  app.setScript({ methods: { 'session/prompt': { error: { code: ACP_AUTH_ERROR_CODE, message: 'Key revoked' } } } });
  await send(page, 'Again');
  await page.getByText('The agent rejected your sign-in.').waitFor();
  await expect.poll(() => promptField(page).innerText()).toBe('Again');
});

it('keeps the queue and the draft when the sign-in expires, and sends the queue to a new agent', async () => {
  const gate = gateIn(dir());
  const app = await startShared({ prompts: [[{ say: 'Working.' }, { gate: gate.file }]] });
  const { page } = app;
  await send(page, 'Begin');
  await page.getByText('Working.').waitFor();
  await stopButton(page).waitFor();
  await send(page, 'First');
  await send(page, 'Second');
  await promptField(page).fill('Half a thi');
  writeFileSync(path.join(app.home, '.config/vexel/harness/scripted-agent.json'), JSON.stringify({ method: null }));
  app.setScript({});
  gate.open();

  await button(page, 'Sign in with Vexel SSO').click();
  await replyTo(page, 'Second').waitFor();
  await replyTo(page, 'First').waitFor();
  expect(await promptField(page).innerText()).toBe('Half a thi');
  const prompts = app.received().filter(({ method }) => method === 'session/prompt');
  const toNewHarness = prompts.filter(({ pid }) => pid !== prompts[0]?.pid);
  expect(toNewHarness.map(({ params }) => params?.prompt?.[0]?.text)).toEqual(['First', 'Second']);
});
