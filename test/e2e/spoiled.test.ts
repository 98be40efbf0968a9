// Whatever an agent sends or logs, and whatever a session's file holds: the window stays whole, and the chat goes on.
import { appendFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import type { ChatMessage } from '@/shared/types/transcript';
import { gateIn } from '@/test/doubles/harness/gate';
import { LOG_LINES, NOTIFICATIONS, REQUESTS } from '@/test/doubles/harness/samples';
import { spoil, wrongValues } from '@/test/doubles/harness/spoil';
import type { Step } from '@/test/doubles/harness/steps';
import { beginChats, replyTo, send, stopButton, turnEnded, useChats } from './conversation';

/**
 * A scripted agent sends lines built by `spoil` from sample messages, or such lines are written
 * into the files of a chat that has been quit. `startWatched` collects what goes wrong in the
 * page, and its `expectWhole` is called at each checkpoint to fail on anything collected so far.
 * An ordinary prompt afterwards shows that the chat is still usable. `expectToOpen` then repeats
 * the check on a fresh start, so the previous application must have quit before it runs.
 */
const { dir, start } = useChats();

/**
 * `undefined` stands for the full run, which also gets the longer timeout below. Otherwise a
 * number goes to `wrongValues`, 1 unless the environment names another, so a run can be repeated
 * with the same seed.
 */
const seed = process.env.VEXEL_TEST_SPOIL === 'all' ? undefined : Number(process.env.VEXEL_TEST_SEED ?? 1);
/** Only ends what hangs, also on a machine that is busy with other tests. */
const patience = { timeout: seed === undefined ? 600_000 : 180_000 };

/** Starts the application. Whatever its page catches or throws, a row's failure too, fails `expectWhole`. */
async function startWatched() {
  const app = await start();
  const errors: string[] = [];
  app.page.on('pageerror', (error) => errors.push(error.message));
  // The pattern looks for a part of the line, so "Uncaught:" matches as well as "caught:". The
  // text is cut to 300 characters to keep a failure readable.
  app.page.on('console', (line) => /caught:|failed:/.test(line.text()) && errors.push(line.text().slice(0, 300)));
  /** Once the page shows this text. */
  async function expectWhole(text: string) {
    // The error boundary is accepted as an alternative, so that a broken page ends the wait at
    // once and fails in the checks below instead of using up the timeout. `first()` is needed
    // because both may be present, or the text may appear twice, and Playwright refuses to wait on
    // several elements.
    await app.page.getByText(text).or(app.page.getByTestId('error-boundary')).first().waitFor(patience);
    // The list is never emptied: an error from an earlier step also fails every later call. The
    // set folds repeats into one, and `text` as the message tells which checkpoint failed.
    expect([...new Set(errors)], text).toEqual([]);
    expect(await app.page.getByText(/^(Something went wrong|This part could not be shown\.)$/).count()).toBe(0);
    // Without a match the value is `undefined`. With one, the assertion shows the output from the
    // match to the end of its line, because `.` stops at a line break.
    expect(app.output().match(/(uncaught|unhandled ?rej|session update failed|RangeError).*/i)?.[0]).toBeUndefined();
  }
  return { ...app, expectWhole };
}

/**
 * Waiting for the end of the turn, and not just for the reply, keeps a following prompt from being
 * sent into a turn that is still running.
 */
async function expectReply(page: Page, prompt: string) {
  await send(page, prompt);
  await replyTo(page, prompt).waitFor(patience);
  await turnEnded(page);
}

/** Rows that are out of sight or folded away are not drawn, and so could not fail. */
async function drawEveryRow(page: Page) {
  // Pages lie in pages, and runs in those.
  for (let level = 0; level < 3; level++) {
    await page.evaluate(async () => {
      for (const list of document.querySelectorAll('[style*="contain-intrinsic"]'))
        list.dispatchEvent(new Event('contentvisibilityautostatechange'));
      // The list is fixed when it is queried, so headers that appear through these clicks are left
      // for the next pass. Collapsed buttons with other labels, such as menus, stay closed.
      for (const header of document.querySelectorAll<HTMLElement>('button[aria-expanded="false"]'))
        if (header.textContent.startsWith('Work')) header.click();
      // The timeout is set inside a frame callback, so it fires after that frame has been handled.
      // The next pass then finds the rows that this one revealed.
      await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
    });
  }
}

/**
 * The first check covers what was restored, the second what fails while sending and drawing. By
 * the second, its text is already on the page, so it is there for the error checks and hardly
 * waits.
 */
async function expectToOpen(text: string) {
  const app = await startWatched();
  await app.expectWhole(text);
  await expectReply(app.page, 'After the restart');
  await drawEveryRow(app.page);
  await app.expectWhole('After the restart');
}

it('takes every notification spoiled at every place', patience, async () => {
  const values = wrongValues(seed);
  // In the rounds from `NOTIFICATIONS`, just `params` is handed to `spoil`, and `framed` adds an
  // intact method. The last two rounds hand over the whole frame, so its own members can be hit
  // too. The title "Round 0 is over." marks the end of the first round.
  const rounds = [
    ...NOTIFICATIONS.map(([method, params]) => spoil({ params }, values).map((text) => framed({ method }, text))),
    spoil({ jsonrpc: '2.0', id: 'frame-$N', method: 'none' }, values),
    spoil({ jsonrpc: '2.0', id: 'frame-$N', error: { code: 1, message: 'No.' } }, values),
  ].map((lines, index) => ({ lines, end: `Round ${index} is over.`, gate: gateIn(dir()) }));
  const app = await startWatched();
  // The last work of a running turn is not folded away: the agent is held there, so that its cards are drawn.
  const steps = rounds.flatMap(({ lines, end, gate }): Step[] => [
    ...lines.map((line) => ({ line })),
    { update: { sessionUpdate: 'session_info_update', title: end } },
    { gate: gate.file },
    { update: { sessionUpdate: 'agent_message_chunk', messageId: end, content: { type: 'text', text: 'On.' } } },
  ]);
  app.setScript({ prompts: [steps] });
  await send(app.page, 'Spoil');
  // The title arrives after a round's lines, so seeing it means that they have been sent. Opening
  // the gate lets the agent go on to the next round; without that it would wait there and the next
  // title would never come.
  for (const { end, gate } of rounds) {
    await app.expectWhole(end);
    gate.open();
  }
  await turnEnded(app.page);
  await expectReply(app.page, 'Still there?');
  // One process id across everything received means that the agent was not restarted along the
  // way.
  expect(new Set(app.received().map(({ pid }) => pid)).size).toBe(1);
  await app.quit();
  // Without the log, the record has to show the turn.
  expect(app.sessions()[0]?.messages.length).toBeGreaterThan(100);
  // The log is looked up by the stored title, because the rounds have sent new titles for the
  // chat.
  writeFileSync(app.logOf(app.sessions()[0]!.title), '');
  await expectToOpen('You wrote: “Still there?”.');
});

/** The text of a record, with these members before its own. */
const framed = (members: object, text: string) =>
  JSON.stringify({ jsonrpc: '2.0', ...members }).slice(0, -1) + (text === '{}' ? '}' : `,${text.slice(1)}`);

it('answers every request spoiled at every place', patience, async () => {
  const values = wrongValues(seed);
  // The index starts at 0 again for each sample, so the ids are distinct as long as a method is
  // listed once in `REQUESTS`.
  const requests = REQUESTS.flatMap(([method, params]) =>
    spoil({ params }, values).map((text, index) => ({ id: `${method} ${index}`, method, text })),
  );
  const app = await startWatched();
  const { page } = app;
  // `frame` keeps the id and the method. With id "m 0" and method "m", the text `{"params":1}`
  // becomes `{"jsonrpc":"2.0","id":"m 0","method":"m","params":1}`.
  const lines = requests.map(({ text, ...frame }) => ({ line: framed(frame, text) }));
  const child = { update: { sessionUpdate: 'subagent_update', sessionId: 'child' } };
  // Nothing opens this last gate. It holds the turn open while the requests are answered, until
  // the stop button ends it.
  app.setScript({ prompts: [[child, ...lines, { say: 'All asked.' }, { gate: gateIn(dir()).file }]] });
  const unanswered = () => {
    const answered = new Set(app.received().map(({ id }) => id));
    return requests.map(({ id }) => id).filter((id) => !answered.has(id));
  };
  await send(page, 'Spoil');
  await app.expectWhole('All asked.');
  const option = page.getByRole('group', { name: 'Permission options' }).getByRole('button');
  // Answering a request takes its options off the page, so the loop ends when none are left. A
  // dispatched event skips Playwright's checks that the button is visible and uncovered.
  while ((await option.count()) > 0) await option.first().dispatchEvent('click');
  // A question that can be read waits for the user.
  await expect.poll(() => unanswered().filter((id) => !id.startsWith('elicitation'))).toEqual([]);
  await stopButton(page).click();
  await turnEnded(page);
  await expectReply(page, 'Still there?');
  await app.expectWhole('Still there?');
  await app.quit();
  await expectToOpen('You wrote: “Still there?”.');
});

/**
 * The call and its result are joined by the id `call-$N`. The whole list goes to `spoil` in one
 * piece.
 */
const STORED: ChatMessage[] = [
  { role: 'user', content: 'Look', messageId: 'user-$N', timestamp: 1, attachments: [{ path: 'a.ts', name: 'a.ts' }] },
  {
    role: 'assistant',
    content: 'Words.',
    messageId: 'reply-$N',
    requestedModelId: 'a/b',
    responseModelId: 'a/c',
    feedback: { sentiment: 'positive' },
    tool_calls: [{ id: 'call-$N', name: 'read', args: {}, locations: [{ path: 'a.ts', line: 1 }], durationMs: 1 }],
  },
  {
    role: 'tool',
    content: 'Text',
    tool_call_id: 'call-$N',
    name: 'read',
    success: true,
    diffs: [{ path: 'a.ts', oldText: 'a', newText: 'b' }],
  },
];

it.each(['log', 'record'])('opens a chat whose %s is spoiled at every place', patience, async (what) => {
  const values = wrongValues(seed);
  // The chat has to be saved and the application closed before its files are changed from outside.
  const app = await start();
  await beginChats(app.page, 'Hello');
  await app.quit();
  if (what === 'log') {
    const lines = LOG_LINES.flatMap((line) => spoil(line, values));
    appendFileSync(app.logOf('Hello'), `${lines.join('\n')}\n`);
  } else {
    const session = app.sessions()[0]!;
    // Each text is a JSON array. Without its brackets, `[a,b]` and `[c]` can be joined to `a,b,c`
    // and placed before the messages that the record already has.
    const turns = spoil(STORED, values).map((list) => list.slice(1, -1));
    writeFileSync(app.logOf('Hello'), '');
    writeFileSync(
      path.join(app.dataDir, 'sessions', `${session.id}.json`),
      JSON.stringify({ ...session, title: {}, modelHistory: [{ modelId: {} }], queuedMessages: [null] }).replace(
        '"messages":[',
        () => `"messages":[${turns.join()},`,
      ),
    );
  }
  await expectToOpen('You wrote: “Hello”.');
});

it('says that a chat could not start when the agent names no session', async () => {
  // The answer is a valid result, but it has no session id. The prompt must then return to the
  // text field, so that the user doesn't have to type it again.
  const { page } = await start({ methods: { 'session/new': { result: { configOptions: 7 } } } });
  await send(page, 'Hello?');
  await page.getByRole('alert').getByText('without naming').waitFor();
  await expect.poll(() => page.getByRole('textbox').innerText()).toBe('Hello?');
});
