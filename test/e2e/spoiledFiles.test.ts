// Whatever an agent's log or a session's file holds: the window stays whole, and the chat goes on.
import { appendFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { it } from 'vitest';
import type { ChatMessage } from '@/shared/types/transcript';
import { LOG_LINES } from '@/test/doubles/harness/samples';
import { spoil, wrongValues } from '@/test/doubles/harness/spoil';
import { beginChats, useChats } from './conversation';
import { expectToOpen, patience, seed } from './spoiling';

const { start } = useChats();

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
  const app = await start();
  await beginChats(app.page, 'Hello');
  await app.quit();
  if (what === 'log') {
    const lines = LOG_LINES.flatMap((line) => spoil(line, values));
    appendFileSync(app.logOf('Hello'), `${lines.join('\n')}\n`);
  } else {
    const session = app.sessions()[0]!;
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
  await expectToOpen(start, 'You wrote: “Hello”.');
});
