import { describe, expect, it } from 'vitest';
import type {
  ChatEntry,
  ChatMessage,
  ToolChatMessage,
  TranscriptItem,
  UserChatMessage,
} from '@/shared/types/transcript';
import { mergeTranscripts } from './mergeTranscripts';
import { toTranscriptItems } from './transcript';

const tool = (id: string, fields: Partial<ToolChatMessage> = {}): ToolChatMessage => ({
  role: 'tool',
  content: 'out',
  tool_call_id: id,
  name: 'bash',
  ...fields,
});
const join = (logged: ChatEntry[], stored: ChatEntry[]) =>
  mergeTranscripts(toTranscriptItems(logged), toTranscriptItems(stored));
const decision: ChatEntry = {
  type: 'routing-decision',
  role: 'routing-decision',
  content: null,
  requestedModelId: 'a',
  routedModelId: 'b',
};

describe('items', () => {
  it('join a stored turn: calls with their results, and the parts of a reply between two other entries', () => {
    const locations = [{ path: '/a.ts', line: 3 }];
    const piece = (content: string): ChatMessage => ({ role: 'assistant', content, messageId: 'm' });
    const entries: ChatEntry[] = [
      { role: 'user', content: 'go', timestamp: 1 },
      piece('One '),
      {
        role: 'assistant',
        content: null,
        tool_calls: [
          { id: 'c1', name: 'bash', args: { command: 'ls' }, locations, durationMs: 7 },
          { id: 'c3', name: 'other', ownName: 'delete_repository', args: {} },
        ],
      },
      tool('c1', { success: true }),
      tool('c3', { name: 'other' }),
      tool('', {}),
      piece('two'),
      decision,
      piece('three'),
      tool('c2', { name: 'Agent' }),
    ];
    const before = structuredClone(entries);
    expect(toTranscriptItems(entries)).toEqual([
      { type: 'user', content: 'go', timestamp: 1 },
      { type: 'assistant', content: 'One two', messageId: 'm' },
      {
        type: 'tool',
        id: 'c1',
        name: 'bash',
        args: { command: 'ls' },
        result: 'out',
        success: true,
        locations,
        durationMs: 7,
      },
      { type: 'tool', id: 'c3', name: 'other', ownName: 'delete_repository', args: {}, result: 'out' },
      decision,
      { type: 'assistant', content: 'three', messageId: 'm' },
      { type: 'tool', id: 'c2', name: 'subagent', args: {}, result: 'out' },
    ]);
    expect(entries, 'the input may be shared').toEqual(before);
  });

  it('match each result with the latest call if an id is reused', () => {
    const calls = (...ids: string[]): ChatMessage => ({
      role: 'assistant',
      content: null,
      tool_calls: ids.map((id) => ({ id, name: 'bash', args: { command: ids.join('') } })),
    });
    expect(toTranscriptItems([calls('a', 'b'), tool('b'), tool('a'), calls('a'), tool('a')])).toMatchObject([
      { id: 'a', args: { command: 'ab' } },
      { id: 'b', args: { command: 'ab' } },
      { id: 'loaded-2-a', args: { command: 'a' } },
    ]);
  });

  it.each([
    ['unknown without a log', undefined, { handoff: true, success: true }],
    ['running if the log has no end', new Map(), { handoff: true, success: true, backgroundRunning: true }],
    ['failed if the log says so', new Map([['loaded-12-c', { isError: true }]]), { handoff: true, success: false }],
  ])('show the state of a background call: %s', (_name, settles, expected) => {
    const [item] = toTranscriptItems(
      [tool('loaded-12-c', { success: true, details: { handoff: true } })],
      undefined,
      settles,
    );
    expect(item).toEqual({ type: 'tool', id: 'loaded-12-c', name: 'bash', args: {}, result: 'out', ...expected });
  });

  it('show only the latest background call with an id as running', () => {
    const handedOff = ['loaded-0-c', 'loaded-3-c'].map((id) => tool(id, { details: { handoff: true } }));
    const items = toTranscriptItems(handedOff, undefined, new Map());
    expect(items.map((item) => 'backgroundRunning' in item)).toEqual([false, true]);
  });
});

describe('attachments of prompts from a log', () => {
  const prompt = (content: string, timestamp?: number, file?: string): UserChatMessage => ({
    role: 'user',
    content,
    ...(timestamp !== undefined && { timestamp }),
    ...(file && { attachments: [{ path: file }] }),
  });
  const files = (items: TranscriptItem[]) =>
    items.map((item) => ('attachments' in item ? item.attachments?.[0]?.path : undefined));

  it('are restored for a prompt that the agent changed, if something else shows that it is the same', () => {
    const logged = [prompt('a', 60_000), prompt('b changed', 70_000), prompt('c changed', 90_001)];
    const stored = [prompt('a', 0, '1'), prompt('b', 70_000, '2'), prompt('c', 80_000, '3')];
    expect(files(join(logged, stored))).toEqual(['1', '2', '3', undefined]);
  });

  it('are restored by text if one side has more prompts', () => {
    const logged = [prompt('steer'), prompt('a\n<file path="1"/>'), prompt('b'), prompt('b')];
    const stored = [prompt('lost', 0, '0'), prompt('a', 0, '1'), prompt('b', 0, '2')];
    expect(files(join(logged, stored))).toEqual([undefined, '0', '1', '2', undefined]);
  });
});

it('gives a logged edit its diffs from the record, and never those of another call', () => {
  const diffs = [{ path: 'a.ts', oldText: 'one', newText: 'two' }];
  const turn = (content: string, ...calls: ChatMessage[]): ChatMessage[] => [{ role: 'user', content }, ...calls];
  const logged = [
    ...turn('first', tool('loaded-0-c1'), tool('loaded-1-c2')),
    ...turn('second', tool('loaded-2-c2')),
    ...turn('third', tool('loaded-3-c3'), tool('loaded-4-c3')),
  ];
  const stored = [
    ...turn('first', tool('c1'), tool('c2', { diffs })),
    ...turn('second', tool('c2')),
    ...turn('third', tool('c3', { diffs })),
  ];
  expect(join(logged, stored)).toEqual(toTranscriptItems(logged.with(2, tool('loaded-1-c2', { diffs }))));
});
