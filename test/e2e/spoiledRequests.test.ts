// Tests invalid requests and responses from an agent: the window must keep working, and the chat must continue.
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { REQUESTS } from '@/test/doubles/harness/samples';
import { spoil, wrongValues } from '@/test/doubles/harness/spoil';
import { send, stopButton, turnEnded, useChats } from './conversation';
import { expectReply, expectToContinue, framed, seed, startWatched } from './spoiling';

/**
 * The agent sends all its requests within a single turn and is then held at a gate. Meanwhile the
 * test answers the permission requests by clicking, and compares the ids that the agent has
 * received with those it sent. Stopping the turn, sending another prompt and starting again then
 * show that the chat was not damaged.
 */
const { dir, start } = useChats();

it('answers every request, whichever of its values is wrong', async () => {
  const values = wrongValues(seed);
  // The id names the sample and the position of the wrong value, as in "method 0", so a request
  // without an answer can be traced from the failure message.
  const requests = REQUESTS.flatMap(([method, params]) =>
    spoil({ params }, values).map((text, index) => ({ id: `${method} ${index}`, method, text })),
  );
  const app = await startWatched(start);
  const { page } = app;
  const lines = requests.map(({ text, ...frame }) => ({ line: framed(frame, text) }));
  const child = { update: { sessionUpdate: 'subagent_update', sessionId: 'child' } };
  // The script must be set before the prompt is sent. `child` comes first, so that this session is
  // announced before any request arrives.
  app.setScript({ prompts: [[child, ...lines, { say: 'All asked.' }, { gate: gateIn(dir()).file }]] });
  // Computed afresh on each poll, because answers keep arriving. What remains is the list of ids
  // still open, which the failure message then shows.
  const unanswered = () => {
    const answered = new Set(app.received().map(({ id }) => id));
    return requests.map(({ id }) => id).filter((id) => !answered.has(id));
  };
  await send(page, 'Spoil');
  await app.expectWhole('All asked.');
  const option = page.getByRole('group', { name: 'Permission options' }).getByRole('button');
  while ((await option.count()) > 0) await option.first().dispatchEvent('click');
  // Questions that are readable wait for the user.
  await expect.poll(() => unanswered().filter((id) => !id.startsWith('elicitation'))).toEqual([]);
  await stopButton(page).click();
  await turnEnded(page);
  await expectReply(page, 'Still there?');
  await app.expectWhole('Still there?');
  await app.quit();
  await expectToContinue(await startWatched(start), 'You wrote: “Still there?”.');
});

it('says that a chat could not start if the agent returns no session id', async () => {
  const { page } = await start({ methods: { 'session/new': { result: { configOptions: 7 } } } });
  await send(page, 'Hello?');
  await page.getByRole('alert').getByText('could not start the conversation').waitFor();
  await expect.poll(() => page.getByRole('textbox').innerText()).toBe('Hello?');
});
