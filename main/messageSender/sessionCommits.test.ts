import { expect, it } from 'vitest';
import type { TurnSegment, StreamContext } from './streamContext';
import { commitPendingSegments } from './sessionCommits';

it('leaves out running calls, separates calls with the same id, and joins the pieces of one message', () => {
  const running: TurnSegment = { type: 'tool', startedAt: 0, id: 't2', name: 'bash', args: {} };
  const turn = {
    snap: { id: 's', messages: [{ role: 'user', content: 'Go' }] },
    pendingSegments: [
      { type: 'text', content: 'One ', messageId: 'm1' },
      { type: 'text', content: 'two', messageId: 'm1' },
      { type: 'tool', startedAt: 0, id: 't1', name: 'read', args: {}, content: 'text', success: true },
      { type: 'tool', startedAt: 0, id: 't1', name: 'read', args: {}, content: 'more', success: true },
      running,
    ],
    streamingText: 'three',
    activeMessageId: 'm1',
  } as unknown as StreamContext;
  const messages = () =>
    turn.snap.messages.map((message) =>
      'tool_calls' in message ? message.tool_calls?.map(({ id }) => id) : message.content,
    );

  commitPendingSegments(turn);
  expect(messages()).toEqual(['Go', 'One two', ['t1'], 'text', ['t1'], 'more', 'three']);
  expect(turn.pendingSegments).toEqual([running]);
  commitPendingSegments(turn);
  expect(messages()).toHaveLength(7);

  turn.streamingText = ' \n';
  commitPendingSegments(turn, 'interrupted');
  expect(messages().slice(7)).toEqual([['t2'], '']);
  expect(turn.snap.messages.at(-1)).toMatchObject({ tool_call_id: 't2', success: false });
  expect(turn.pendingSegments).toEqual([]);
});
