// Tests damaged agent logs and session files: the window must keep working, and the chat must continue.
import { appendFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { it } from 'vitest';
import type { ChatMessage, ChatToolCall } from '@/shared/types/transcript';
import { LOG_LINES } from '@/test/doubles/harness/samples';
import { spoil, wrongValues } from '@/test/doubles/harness/spoil';
import { beginChats, tabs, useChats } from './conversation';
import { expectToContinue, seed, startWatched } from './spoiling';

/**
 * One run prepares two chats, quits, and damages a different file of each: lines are appended to
 * one chat's log, and the other's record is rewritten. A single second start then has to show both
 * and let each continue. Both checks share one list of page errors, so a failure in the first chat
 * can't go unnoticed in the second.
 */
const { start } = useChats();

/**
 * `Required` makes the type checker demand optional fields too. A field added to `ChatToolCall`
 * must therefore get a sample here, and so is spoiled as well.
 */
const CALL: Required<ChatToolCall> = {
  id: 'call-$N',
  name: 'read',
  ownName: 'mine',
  args: {},
  locations: [{ path: 'a.ts', line: 1 }],
  durationMs: 1,
  subagentSessionId: 'child',
  generatedChars: 5,
  backgroundWaitCommands: [{ command: 'make', startedAt: '2026-01-01T00:00:00.000Z' }],
  handoff: true,
};

const STORED: ChatMessage[] = [
  { role: 'user', content: 'Look', messageId: 'user-$N', timestamp: 1, attachments: [{ path: 'a.ts', name: 'a.ts' }] },
  {
    role: 'assistant',
    content: 'Words.',
    messageId: 'reply-$N',
    requestedModelId: 'a/b',
    responseModelId: 'a/c',
    feedback: { sentiment: 'positive' },
    tool_calls: [CALL],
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

it('opens chats whose log or record contains wrong values', async () => {
  const values = wrongValues(seed);
  const first = await start();
  await beginChats(first.page, 'Log', 'Record');
  await first.quit();

  const lines = LOG_LINES.flatMap((line) => spoil(line, values));
  appendFileSync(first.logOf('Log'), `${lines.join('\n')}\n`);

  const session = first.sessions().find(({ title }) => title === 'Record')!;
  const turns = spoil(STORED, values).map((list) => list.slice(1, -1));
  // Without the log, the turns must come from the record.
  writeFileSync(first.logOf('Record'), '');
  // The replacement is a function because `$` has a special meaning in a replacement string, and
  // the turns may contain it. The comma after the inserted turns needs at least one message
  // already in the record.
  writeFileSync(
    path.join(first.dataDir, 'sessions', `${session.id}.json`),
    JSON.stringify({ ...session, title: {}, modelHistory: [{ modelId: {} }], queuedMessages: [null] }).replace(
      '"messages":[',
      () => `"messages":[${turns.join()},`,
    ),
  );

  // "Record" was begun last and is expected to be open after the start. "Log" has to be selected
  // by its tab.
  const second = await startWatched(start);
  await expectToContinue(second, 'You wrote: “Record”.');
  await tabs(second.page).filter({ hasText: 'Log' }).click();
  await expectToContinue(second, 'You wrote: “Log”.');
});
