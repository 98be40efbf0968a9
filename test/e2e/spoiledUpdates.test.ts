// Tests invalid notifications from an agent: the window must keep working, and the chat must continue.
import { writeFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { gateIn } from '@/test/doubles/harness/gate';
import { NOTIFICATIONS } from '@/test/doubles/harness/samples';
import { spoil, wrongValues } from '@/test/doubles/harness/spoil';
import type { Step } from '@/test/doubles/harness/steps';
import { send, turnEnded, useChats } from './conversation';
import { expectReply, expectToContinue, framed, seed, startWatched } from './spoiling';

const { dir, start } = useChats();

it('accepts every notification, whichever of its values is wrong', async () => {
  const values = wrongValues(seed);
  const rounds = [
    ...NOTIFICATIONS.map(([method, params]) => spoil({ params }, values).map((text) => framed({ method }, text))),
    spoil({ jsonrpc: '2.0', id: 'frame-$N', method: 'none' }, values),
    spoil({ jsonrpc: '2.0', id: 'frame-$N', error: { code: 1, message: 'No.' } }, values),
  ].map((lines, index) => ({ lines, end: `Round ${index} is over.`, gate: gateIn(dir()) }));
  const app = await startWatched(start);
  // The last work of a running turn isn't collapsed. The gate keeps the turn running, so that its cards are rendered.
  const steps = rounds.flatMap(({ lines, end, gate }): Step[] => [
    ...lines.map((line) => ({ line })),
    { update: { sessionUpdate: 'session_info_update', title: end } },
    { gate: gate.file },
    { update: { sessionUpdate: 'agent_message_chunk', messageId: end, content: { type: 'text', text: 'On.' } } },
  ]);
  app.setScript({ prompts: [steps] });
  await send(app.page, 'Spoil');
  for (const { end, gate } of rounds) {
    await app.expectWhole(end);
    gate.open();
  }
  await turnEnded(app.page);
  await expectReply(app.page, 'Still there?');
  expect(new Set(app.received().map(({ pid }) => pid)).size).toBe(1);
  await app.quit();
  // Without the log, the turn must come from the record.
  expect(app.sessions()[0]?.messages.length).toBeGreaterThan(100);
  writeFileSync(app.logOf(app.sessions()[0]!.title), '');
  await expectToContinue(await startWatched(start), 'You wrote: “Still there?”.');
});
