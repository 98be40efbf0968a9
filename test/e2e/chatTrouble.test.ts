// Tests conversations that are interrupted: by the user, or by the end of the agent, the page or the application.
import { rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { EXT_AUTH_STATUS_METHOD } from '@/shared/acp/vendor';
import { gateIn } from '@/test/doubles/harness/gate';
import { leftovers, SCRIPTED_AGENT } from './application';
import { button, messages, promptField, replyTo, send, stopButton, turnEnded, useChats } from './conversation';

const { dir, start, startShared } = useChats();

it('stops an agent during its startup, before it gets a prompt, and while it replies', async () => {
  const gate = gateIn(dir());
  const app = await startShared({ startGate: gate.file });
  const { page } = app;
  await send(page, 'Too early');
  await stopButton(page).waitFor();
  // If the stop came before the agent's process existed, no process would ever start.
  await expect.poll(() => app.received().some(({ event }) => event === 'start')).toBe(true);
  await stopButton(page).click();
  await expect.poll(() => promptField(page).textContent()).toBe('Too early');
  gate.open();
  await expect.poll(() => app.received().some(({ method }) => method === 'session/new')).toBe(true);

  await send(page, '/script slow 30');
  await page.getByText('3 4 5').waitFor();
  await stopButton(page).click();
  await turnEnded(page);
  expect(await messages(page).count()).toBe(2);
  await page.keyboard.type('/script state');
  await page.keyboard.press('Enter');
  await expect.poll(() => messages(page).count()).toBe(4);
  await turnEnded(page);
  expect(app.prompts()).toEqual(['/script slow 30', '/script state']);
});

it('keeps a partial reply when the agent crashes, reports it, and continues with a new agent', async () => {
  const app = await startShared();
  const { page } = app;
  await send(page, '/script slow 30');
  await page.getByText('3 4 5').waitFor();
  process.kill(app.received().at(-1)!.pid, 'SIGKILL');
  const alert = page.getByRole('alert');
  await alert.getByText('The agent has stopped').waitFor();
  await page.getByText('3 4 5').waitFor();
  await turnEnded(page);
  await page.reload();
  await alert.getByText('The agent has stopped').waitFor();

  await send(page, 'Are you back?');
  await page.getByText('You wrote: “Are you back?”.').waitFor();
  expect(await alert.count()).toBe(0);
  await page.getByText('3 4 5').waitFor();
  const pids = new Set(app.received().map(({ pid }) => pid));
  expect(pids.size).toBe(2);
});

it('returns a prompt when the agent cannot start, says why, and keeps it while the agent is missing', async () => {
  const agent = path.join(dir(), 'vexel');
  symlinkSync(SCRIPTED_AGENT, agent);
  const app = await start({}, { env: { VEXEL_CLI_PATH: agent } });
  const { page } = app;
  // If the agent failed from the beginning, the sign-in step would appear.
  await expect.poll(() => app.received().map(({ method }) => method)).toContain(EXT_AUTH_STATUS_METHOD);
  await page.getByRole('button').filter({ hasText: 'Ask first' }).waitFor();
  app.setScript({ exitAtStart: 3 });
  process.kill(app.received()[0]!.pid, 'SIGKILL');
  await expect.poll(app.output).toContain('[acp] dispose');
  await send(page, 'Hello?');
  await page.getByRole('alert').getByText('exit code: 3').waitFor();
  await expect.poll(() => promptField(page).textContent()).toBe('Hello?');

  rmSync(agent);
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { name: 'Vexel CLI not found' }).waitFor();
  symlinkSync(SCRIPTED_AGENT, agent);
  app.setScript({});
  await button(page, 'Retry').click();
  await promptField(page).getByText('Hello?').waitFor();
  await promptField(page).press('Enter');
  await page.getByText('You wrote: “Hello?”.').waitFor();
});

it('asks again after the page has crashed, and shows that the call is still running', async () => {
  const gate = gateIn(dir());
  const app = await start({
    prompts: [[{ run: `expr 6 \\* 700 && ${gate.command}` }, { say: 'The command has run.' }]],
  });
  let { page } = app;
  await send(page, 'Calculate');
  await button(page, 'Allow once').waitFor();
  const crash = await page.context().newCDPSession(page);
  void crash.send('Page.crash').catch(() => {});
  await expect.poll(app.output).toContain('reloading renderer');
  page = await app.attach();
  await stopButton(page).waitFor();
  await button(page, 'Allow once').click();
  await page.getByText('4200', { exact: true }).waitFor();
  expect(await button(page, /^R[a-z]+ command/).allTextContents()).toEqual(['Running command']);
  gate.open();
  await page.getByText('The command has run.').waitFor();
  await turnEnded(page);
});

it('works after a start from a folder that was deleted', async () => {
  const { page } = await start({}, { inDeletedFolder: true });
  await send(page, 'Hello');
  await replyTo(page, 'Hello').waitFor();
});

it('exits during a reply although the agent does not, and keeps the text so far', async () => {
  const app = await start({ ignoreSigterm: true });
  const { page } = app;
  await send(page, '/script slow 60');
  await page.getByText('3 4 5').waitFor();
  expect(await app.quit()).toEqual({ code: 0, signal: null });
  await expect.poll(() => leftovers(dir())).toEqual([]);
  expect(app.sessions()[0]?.messages.at(-1)).toMatchObject({
    role: 'assistant',
    content: expect.stringContaining('3 4 5') as string,
  });
});
