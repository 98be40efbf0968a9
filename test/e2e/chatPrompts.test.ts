// Tests what the user can do between a prompt and the next turn: queue, edit, steer, and choose
// the next turn's settings.
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import {
  beginChats,
  button,
  messages,
  promptField,
  replyTo,
  secondClick,
  send,
  stopButton,
  tabs,
  turnEnded,
  useChats,
  watchPlace,
} from './conversation';

const { dir, start, startShared } = useChats();

it('sends queued prompts one by one, and keeps them when the application is killed', async () => {
  const gate = gateIn(dir());
  let app = await start({ prompts: [[{ say: 'Working.' }, { gate: gate.file }], 'slow 1', 'hang'] });
  let { page } = app;
  await send(page, 'Zero');
  await page.getByText('Working.').waitFor();
  for (const prompt of ['One', 'Two', 'Three', 'Four']) await send(page, prompt);
  await button(page, '4 queued').waitFor();
  gate.open();
  await button(page, '2 queued').waitFor();
  await expect.poll(app.prompts).toEqual(['Zero', 'One', 'Two']);
  await expect.poll(() => app.sessions()[0]?.queuedMessages?.map(({ prompt }) => prompt)).toEqual(['Three', 'Four']);
  app.process.kill('SIGKILL');
  await app.ended;

  app = await start();
  page = app.page;
  await button(page, '2 queued').click();
  expect(
    await page.getByRole('list', { name: 'Queued messages' }).locator('li > span:first-child').allTextContents(),
  ).toEqual(['Three', 'Four']);
  expect(app.prompts()).toEqual(['Zero', 'One', 'Two']);

  await button(page, 'Delete from queue: Four').click();
  await button(page, 'Delete from queue: Four').waitFor({ state: 'detached' });
  await secondClick(button(page, 'Delete from queue: Three'));
  expect(await button(page, '1 queued').isVisible()).toBe(true);
});

it('sends the queue of a chat in the background after the page was reloaded', async () => {
  const gate = gateIn(dir());
  const { page, prompts } = await startShared({ replies: { Busy: [{ say: 'Working.' }, { gate: gate.file }] } });
  await beginChats(page, 'Quiet');
  await button(page, 'New chat').click();
  await send(page, 'Busy');
  await page.getByText('Working.').waitFor();
  await send(page, 'Later');
  await button(page, '1 queued').waitFor();
  await tabs(page).filter({ hasText: 'Quiet' }).click();
  await replyTo(page, 'Quiet').waitFor();
  await page.reload();
  await replyTo(page, 'Quiet').waitFor();
  gate.open();
  await expect.poll(prompts).toEqual(['Quiet', 'Busy', 'Later']);
});

it('does not send a queued prompt if it is stopped while its settings are being applied', async () => {
  const [turn, change] = [gateIn(dir()), gateIn(dir())];
  const replies = { Zero: [{ say: 'Working.' }, { gate: turn.file }] };
  const { page, prompts, setScript } = await startShared({ replies });
  await send(page, 'Zero');
  await page.getByText('Working.').waitFor();
  await send(page, 'One');
  setScript({ replies, methods: { 'session/set_config_option': { gate: change.file } } });
  await button(page, /^Ask first/).click();
  await page.getByRole('menuitem', { name: /^Plan/ }).click();
  turn.open();
  await button(page, '1 queued').waitFor({ state: 'detached' });
  await stopButton(page).click();
  change.open();
  await button(page, '1 queued').waitFor();
  await turnEnded(page);
  expect(prompts()).toEqual(['Zero']);
});

it('never lets a click delete a queued prompt that has just moved up', async () => {
  const gate = gateIn(dir());
  const { page } = await startShared({ prompts: [[{ say: 'Working.' }, { gate: gate.file }], 'hang'] });
  await send(page, 'Zero');
  await page.getByText('Working.').waitFor();
  // The list scrolls, so its first row always has the same place.
  for (let count = 1; count <= 9; count += 1) await send(page, `Prompt ${count}`);
  await button(page, '9 queued').click();
  const first = button(page, 'Delete from queue: Prompt 1');
  await first.hover();
  const pause = await watchPlace(first, `document.body.textContent.includes('8 queued')`);
  gate.open();
  expect(await pause()).toBeGreaterThan(400);
});

it('steers a running turn, and returns steers that the agent had not picked up before it was stopped', async () => {
  const gate = gateIn(dir());
  const app = await startShared({ prompts: [[{ say: 'Step 1. ' }, { gate: gate.file }]] });
  const { page } = app;
  await send(page, 'Begin');
  await page.getByText('Step 1.').waitFor();
  await send(page, 'Mind the gap', 'Control+Enter');
  await expect.poll(() => app.received().some(({ method }) => method === '_vexel/steering')).toBe(true);
  gate.open();
  await page.getByText('I’ll take this into account: Mind the gap').waitFor();
  await turnEnded(page);
  expect(
    await messages(page)
      .filter({ hasText: /^Mind the gap$/ })
      .count(),
  ).toBe(1);

  await send(page, '/script hang');
  await stopButton(page).waitFor();
  await expect.poll(app.prompts).toHaveLength(2);
  await send(page, 'First', 'Control+Enter');
  await messages(page).filter({ hasText: 'First' }).waitFor();
  await send(page, 'Second', 'Control+Enter');
  await messages(page).filter({ hasText: 'Second' }).waitFor();
  await page.keyboard.type('Third');
  await stopButton(page).click();
  await turnEnded(page);
  await expect.poll(() => promptField(page).innerText()).toBe('First\nSecond\nThird');
  expect(
    await messages(page)
      .filter({ hasText: /First|Second/ })
      .count(),
  ).toBe(0);
});

it('still shows a steer after the page was reloaded, even if a queued prompt follows immediately', async () => {
  const gate = gateIn(dir());
  const { page } = await startShared({ replies: { Begin: [{ say: 'Step 1. ' }, { gate: gate.file }] } });
  await send(page, 'Begin');
  await page.getByText('Step 1.').waitFor();
  await send(page, 'Next');
  await button(page, '1 queued').waitFor();
  await send(page, 'Mind the gap', 'Control+Enter');
  await messages(page).filter({ hasText: 'Mind the gap' }).waitFor();
  await page.reload();
  await page.getByText('Step 1.').waitFor();
  const steer = messages(page).filter({ hasText: /^Mind the gap$/ });
  await steer.waitFor();
  gate.open();
  await replyTo(page, 'Next').waitFor();
  await steer.waitFor();
});

it('gives a running queued prompt the mode that is shown, if the user chooses that one again', async () => {
  const [first, second] = [gateIn(dir()), gateIn(dir())];
  const { page, received } = await startShared({
    replies: {
      Zero: [{ say: 'Working.' }, { gate: first.file }],
      One: [{ say: 'Now this.' }, { gate: second.file }, 'state'],
    },
  });
  const choose = async (shown: RegExp, mode: RegExp) => {
    await button(page, shown).click();
    await page.getByRole('menuitem', { name: mode }).click();
  };
  await choose(/^Ask first/, /^Full access/);
  await send(page, 'Zero');
  await page.getByText('Working.').waitFor();
  await send(page, 'One');
  await button(page, '1 queued').waitFor();
  await choose(/^Full access/, /^Ask first/);
  first.open();
  await page.getByText('Now this.').waitFor();
  await choose(/^Ask first/, /^Ask first/);
  await expect.poll(() => received().at(-1)).toMatchObject({ params: { value: 'default' } });
  second.open();
  await expect.poll(() => messages(page).last().textContent()).toContain('"mode": "default"');
});

it('runs the next prompt with the model and mode that were chosen during a turn, even after a restart', async () => {
  const gate = gateIn(dir());
  let app = await start({ prompts: [[{ say: 'Working.' }, { gate: gate.file }]] });
  const choose = async (menu: RegExp, item: RegExp) => {
    await button(app.page, menu).click();
    await app.page.getByRole('menuitem', { name: item }).click();
  };
  const expectSettings = async (rows: number) => {
    await send(app.page, '/script state');
    await expect.poll(() => messages(app.page).count()).toBe(rows);
    await turnEnded(app.page);
    const settings = JSON.parse(await messages(app.page).last().locator('pre').innerText()) as object;
    expect(settings).toMatchObject({ model: 'vexel-dev/wren-1-mini', mode: 'plan' });
  };
  await send(app.page, 'Begin');
  await app.page.getByText('Working.').waitFor();
  await choose(/^DeepSeek/, /^Wren/);
  await choose(/^Ask first/, /^Plan/);
  gate.open();
  await turnEnded(app.page);
  await expectSettings(4);
  await app.quit();

  app = await start();
  await expectSettings(6);
});
