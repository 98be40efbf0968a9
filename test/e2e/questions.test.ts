// Tests how the agent contacts the user: with permission requests, questions, and a notification when it has finished.
import type { Locator, Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { resolveNotificationSettings } from '@/shared/constants/preferences';
import { gateIn } from '@/test/doubles/harness/gate';
import {
  beginChats,
  button,
  messages,
  promptField,
  send,
  stopButton,
  tabs,
  useChats,
  watchPlace,
} from './conversation';

const { dir, startShared } = useChats();

/** Replaces the desktop's notifications: returns their text, and can click the last one. */
async function watchNotifications(page: Page) {
  await page.evaluate(() => {
    const shown: object[] = [];
    class Notification {
      constructor(
        readonly title: string,
        readonly options: { body: string },
      ) {
        shown.push(this);
      }
      close() {}
    }
    Object.assign(window, { Notification, shown });
  });
  return {
    texts: () => page.evaluate(`shown.map(({ title, options }) => title + ': ' + options.body)`),
    click: () => page.evaluate('shown.at(-1).onclick()'),
  };
}

it('shows a card for each of two requests about one tool call, with reachable buttons at 400% zoom', async () => {
  const asking = (command: string) => ({
    request: 'session/request_permission',
    params: {
      toolCall: { toolCallId: 't', kind: 'execute', rawInput: { command } },
      options: [
        { optionId: 'any', name: 'Always allow all commands', kind: 'allow_always' },
        { optionId: 'this', name: 'Always allow this command', kind: 'allow_always' },
        { optionId: 'no', name: 'Reject', kind: 'reject_once' },
      ],
    },
  });
  const { page } = await startShared({ prompts: [[{ together: [asking('ls -l'), asking('rm -rf work')] }]] });
  await send(page, 'Tidy up');
  await page.getByText('ls -l').waitFor();
  await page.setViewportSize({ width: 320, height: 200 });
  await button(page, 'Always allow this command').click();
  // Only the end of the next card is visible, so nobody can know yet what its answers refer to.
  await page.getByText('rm -rf work').waitFor();
  await page.locator(':not([data-settling])[aria-label="Permission options"]').waitFor();
  const pointerEvents = button(page, 'Reject').evaluate((reject) => getComputedStyle(reject).pointerEvents);
  expect(await pointerEvents).toBe('none');
  await button(page, /^Collapse permission request/).hover();
  await button(page, 'Reject').click();
  await page.getByText(/"this".*"no"/).waitFor();
});

it('shows what a request is about in design mode at 200% zoom', async () => {
  const { page } = await startShared();
  await page.getByRole('tab', { name: 'Design', exact: true }).click();
  await send(page, '/script permission');
  await button(page, 'Allow once').waitFor();
  await page.setViewportSize({ width: 640, height: 400 });
  const top = async (place: Locator) => (await place.boundingBox())!.y;
  const height = async () => (await top(promptField(page))) - (await top(page.locator('[data-request]')));
  await expect.poll(height).toBeGreaterThan(100);
});

it('never lets a click hit a request that has just appeared or moved, and keeps the others clickable', async () => {
  const gate = gateIn(dir());
  const asking = (command: string) => ({
    tool: { name: 'bash', kind: 'execute' as const, input: { command }, ask: 'always' as const },
  });
  const together = [
    { subagent: 'Look', steps: [asking('ls src')] },
    { subagent: 'Tidy', steps: [{ gate: gate.file }, asking('rm -rf work')] },
  ];
  const { page } = await startShared({ prompts: [[{ together }, asking('ls docs'), { say: 'Done.' }]] });
  await page.setViewportSize({ width: 1280, height: 900 });
  await send(page, 'Work');
  const allow = button(page, 'Allow once');
  await allow.click({ trial: true });
  const place = await allow.boundingBox();

  const pauses = await page.getByRole('group', { name: 'Permission options' }).evaluateHandle((answers) => {
    const seen: MutationRecord[] = [];
    new MutationObserver((changes) => seen.push(...changes)).observe(answers, { attributes: true });
    return seen;
  });
  gate.open();
  await page.getByText('"rm -rf work"').waitFor();
  // The new request appears above the first one, which doesn't move. Otherwise, many requests in a row would keep the
  // user from answering any of them.
  await allow.last().click({ trial: true });
  const first = page
    .getByText('"ls src"')
    .locator('xpath=ancestor::section')
    .getByRole('button', { name: 'Allow once' });
  expect(await first.boundingBox()).toEqual(place);
  expect(await pauses.evaluate(({ length }) => length)).toBe(0);
  // The Tab key follows the order on the screen, so the nearest request comes first.
  await promptField(page).press('Shift+Tab');
  await page.locator(':focus[aria-description$="ls src"]').waitFor();

  const requests = `[...document.querySelectorAll('[aria-label="Permission options"]')].map((answers) => answers.closest('section').textContent)`;
  const pauseAfterMove = await watchPlace(first, `${requests}.length === 1`);
  await first.dblclick();
  expect(await pauseAfterMove()).toBeGreaterThan(400);
  // The second click hasn't taken the focus, so the user can type immediately.
  await promptField(page).and(page.locator(':focus')).waitFor();
  const pauseAfterArrival = await watchPlace(allow, `${requests}.some((text) => text.includes('ls docs'))`);
  await button(page, 'Reject').click();
  expect(await pauseAfterArrival()).toBeGreaterThan(400);
  await allow.click();
  await page.getByText('Done.').waitFor();
});

it('moves from one request to the next with the keyboard, and never sends the draft with a key that is held down', async () => {
  const asking = (command: string) => ({
    tool: { name: 'bash', kind: 'execute' as const, input: { command }, ask: 'always' as const },
  });
  const together = ['ls docs', 'ls src'].map((command) => ({ subagent: command, steps: [asking(command)] }));
  const { page, prompts } = await startShared({ prompts: [[{ together }, { say: 'Done.' }]] });
  const answers = page.getByRole('group', { name: 'Permission options' });
  await send(page, 'Work');
  await expect.poll(() => answers.count()).toBe(2);
  await promptField(page).fill('Half');
  await page.keyboard.press('Shift+Tab');
  for (const next of [answers, promptField(page)]) {
    await page.keyboard.down('Enter');
    await next.and(page.locator(':focus')).waitFor();
    await page.keyboard.down('Enter');
    await page.keyboard.up('Enter');
    if (next !== answers) continue;
    // Continues the draft, and moves from there to the remaining request.
    await page.keyboard.type(' a');
    await page.keyboard.press('Shift+Tab');
  }
  await page.getByText('Done.').waitFor();
  await stopButton(page).waitFor({ state: 'detached' });
  await page.keyboard.type(' draft');
  await page.keyboard.press('Enter');
  await expect.poll(prompts).toEqual(['Work', 'Half a draft']);
});

it('moves from a permission to the answer of a question with the keyboard', async () => {
  const { page } = await startShared();
  await send(page, '/script asking subagents');
  const answer = page.getByRole('textbox', { name: 'Type your answer below:' });
  await answer.waitFor();
  await button(page, 'Allow once').press('Enter');
  await answer.and(page.locator(':focus')).waitFor();
});

it('asks questions one after the other, and repeats them after a reload', async () => {
  const { page } = await startShared();
  await send(page, '/script question select; question input');
  await page.getByRole('dialog', { name: 'Which colour should the button be?' }).waitFor();
  await page.reload();
  await button(page, 'Green').click();
  await button(page, 'Submit').click();
  await page.getByPlaceholder('a short name').waitFor();
  await page.keyboard.type(' loader ');
  await page.keyboard.press('Enter');
  await page.getByText('The answer was "green".').waitFor();
  await page.getByText('The answer was " loader ".').waitFor();
  await expect.poll(() => promptField(page).evaluate((field) => field === document.activeElement)).toBe(true);
});

it('names the subagents that ask, even after a reload, and keeps the stop button reachable', async () => {
  const { page } = await startShared();
  const stack = page.getByRole('complementary', { name: 'Requests from subagents' });
  const requestingSubagents = () => stack.getByText(/^Child: /).allTextContents();
  await send(page, '/script asking subagents');
  await expect.poll(requestingSubagents).toHaveLength(2);
  await page.reload();
  await expect.poll(requestingSubagents).toEqual(['Child: Count the files', 'Child: Name the module']);
  await page.setViewportSize({ width: 900, height: 600 });
  await stopButton(page).click({ trial: true });

  await stack.getByRole('textbox').fill('limits');
  await button(page, 'Submit').click();
  await stack.locator('[data-kind="allow_once"]').click();
  await page.getByText('The files are counted, and the name is "limits".').waitFor();
  expect(await stack.count()).toBe(0);
});

it('opens a conversation from its notification, even in another mode and if the page has never shown it', async () => {
  const gate = gateIn(dir());
  const { page, sessions } = await startShared({ prompts: [null, [{ gate: gate.file }, { say: 'Back again.' }]] });
  const needsUser = () => sessions().find(({ title }) => title === 'far away')?.needsInput;
  await beginChats(page, 'near');
  await button(page, 'New chat').click();
  await send(page, 'far away');
  await tabs(page).filter({ hasText: 'near' }).click();
  await messages(page).getByText('near', { exact: true }).waitFor();
  await page.reload();
  await promptField(page).waitFor();

  const desktop = await watchNotifications(page);
  // A window that a test controls always has the focus, so allow notifications in that case too.
  const notifications = { ...resolveNotificationSettings(), onlyWhenBackground: false };
  await page.evaluate((patch) => window.vexel.updateConfig(patch), { notifications });
  await page.getByRole('tab', { name: 'Code', exact: true }).click();
  gate.open();
  await expect.poll(desktop.texts).toEqual(['Agent finished: far away']);
  await button(page, 'Open settings').click();
  await page.getByRole('dialog').waitFor();
  await expect.poll(needsUser).toBe(true);
  await desktop.click();
  await page.getByText('Back again.').waitFor();
  await expect.poll(needsUser).toBe(false);
  // The composer has the focus, so the user can type immediately.
  await promptField(page).and(page.locator(':focus')).waitFor();
});

it('does not send a half-written prompt if the user double-clicks a notification above the button', async () => {
  const { page } = await startShared();
  await beginChats(page, 'near');
  const desktop = await watchNotifications(page);
  const notifications = { ...resolveNotificationSettings(), onlyWhenBackground: false };
  await page.evaluate((patch) => window.vexel.updateConfig(patch), { notifications });
  await send(page, 'far away');
  await expect.poll(desktop.texts).toHaveLength(1);
  await promptField(page).fill('Dear');
  await button(page, 'Send message').waitFor();
  await page.evaluate(`shown.at(-1).onclick(), document.querySelector('[aria-label="Send message"]').click()`);
  expect(await promptField(page).textContent()).toBe('Dear');
});
