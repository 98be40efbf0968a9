import { expect, it } from 'vitest';
import { projectSubagentTimeline } from '../stores/subagentProjection';
import { RowMap } from './rowMap';
import {
  EMPTY_RESUME_PROJECTION,
  mergeSubagentResumeTimeline,
  projectSubagentResume,
  projectSubagentRowIndex,
} from './subagentResume';
import { SubagentConversation } from './subagentTimeline';
import type { TimelineItem, ToolCallState } from './types';

it('builds a conversation from the updates of a subagent', () => {
  const text = (words: string) => ({ type: 'text', text: words });
  const updates = [
    {
      sessionUpdate: 'session_message',
      messageId: 'd1',
      senderSessionId: 'parent',
      content: [text('Look'), text(' there')],
    },
    { sessionUpdate: 'agent_thought_chunk', messageId: 't1', content: text('H') },
    { sessionUpdate: 'agent_thought_chunk', messageId: 't1', content: text('m') },
    {
      sessionUpdate: 'tool_call',
      toolCallId: 'c1',
      title: 'Agent',
      kind: 'other',
      status: 'in_progress',
      rawInput: { a: 1 },
    },
    {
      sessionUpdate: 'tool_call_update',
      toolCallId: 'c1',
      status: 'completed',
      content: [
        { type: 'content', content: text('out') },
        { type: 'diff', newText: 'x' },
      ],
    },
    { sessionUpdate: 'agent_message_chunk', content: text('So') },
    { sessionUpdate: 'agent_message_chunk', content: text('There') },
    { sessionUpdate: 'session_message_chunk', messageId: 'd1', content: text('!') },
    { sessionUpdate: 'tool_call_update', toolCallId: 'c2', title: 'read' },
    { sessionUpdate: 'plan', entries: [{ content: 'Look', status: 'pending', priority: 'high' }] },
    { sessionUpdate: 'usage_update', used: 5, size: 10 },
  ];
  const conversation = new SubagentConversation('child');
  for (const update of updates) conversation.apply(update);
  const session = projectSubagentTimeline({
    association: { sessionId: 'child', state: { state: 'running' } },
    connectionStatus: 'connected',
    conversation,
    usage: { used: 5, size: 10 },
  })!;
  const rows = session.timeline.map(
    ({ kind, id }) => session.messages.get(id)?.text ?? session.thoughts.get(id)?.text ?? `${kind} ${id}`,
  );
  expect(rows).toEqual(['Look there!', 'Hm', 'tool c1', 'So', 'There', 'tool c2']);
  expect(session.toolCalls.get('c1')).toMatchObject({
    name: 'subagent',
    args: { a: 1 },
    status: 'done',
    content: 'out\n[diff] unknown file',
    diffs: [{ path: 'unknown file', oldText: '', newText: 'x' }],
  });
  expect(session.toolCalls.get('c2')).toMatchObject({ name: 'read', status: 'pending' });
  expect(session).toMatchObject({
    streamPhase: 'streaming',
    usage: { used: 5 },
    todos: [{ content: 'Look' }],
  });
});

it('changes only the rows that new updates concern', () => {
  const conversation = new SubagentConversation('child');
  const say = (messageId: string, text: string) =>
    conversation.apply({ sessionUpdate: 'agent_message_chunk', messageId, content: { type: 'text', text } });
  say('a', 'One');
  say('b', ' ');
  const before = conversation.show();
  say('b', 'Two');
  const after = conversation.show();
  expect([before, after].map(({ timeline }) => timeline.map(({ id }) => id))).toEqual([['a'], ['a', 'b']]);
  expect(after.messages.changedIds(before.messages)).toEqual(['b']);
  expect([before, after].map(({ messages }) => messages.get('b')?.text)).toEqual([' ', ' Two']);
});

const call = (id: string, name: string, subagentSessionId?: string): ToolCallState => ({
  id,
  name,
  args: {},
  content: '',
  status: 'done',
  subagentSessionId,
});
const messages = (...to: string[]) => to.map((childSessionId, n) => ({ childSessionId, sourceMessageId: `m${n}` }));

it.each([
  ['in the places of the calls that caused them', ['C'], messages('C', 'C', 'C'), ['native', '*', '*', 'bash'], 3],
  [
    'at the end if they cannot be matched to calls',
    ['C', 'D'],
    messages('C', 'D', 'C', 'D'),
    ['native', 'bash', '*', '*'],
    1,
  ],
])('shows resumed subagents %s', (_, children, directed, expected, wake) => {
  const calls = [
    call('native', 'subagent', 'C'),
    call('r1', 'resume_subagent'),
    call('g1', 'get_subagent_result'),
    call('r2', 'resume_subagent'),
    call('bash', 'bash', children[1]),
  ];
  const stored = RowMap.of(calls.map((each): [string, ToolCallState] => [each.id, each]));
  const timeline = calls.map(({ id }): TimelineItem => ({ kind: 'tool', id }));
  const projection = projectSubagentResume(directed, stored, timeline);
  const rows = mergeSubagentResumeTimeline(timeline, projection).map(({ id }) =>
    id.startsWith('subagent-resume:') ? '*' : id,
  );
  expect([rows, projectSubagentRowIndex(4, timeline, projection)]).toEqual([expected, wake]);
});

it('leaves a session without resumed subagents unchanged', () => {
  const stored = RowMap.of([['r1', call('r1', 'resume_subagent')]]);
  const timeline: TimelineItem[] = [{ kind: 'tool', id: 'r1' }];
  const projection = projectSubagentResume(messages('C'), stored, timeline);
  expect(projection).toBe(EMPTY_RESUME_PROJECTION);
  expect(mergeSubagentResumeTimeline(timeline, projection)).toBe(timeline);
});
