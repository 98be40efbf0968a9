import { describe, expect, it } from 'vitest';
import type { ChatEntry, ChatMessage, ToolChatMessage, UserChatMessage } from '@/shared/types/transcript';
import { mergeUserAttachments, toTranscriptItems } from './transcript';

const tool = (id: string, fields: Partial<ToolChatMessage> = {}): ToolChatMessage => ({
  role: 'tool',
  content: 'out',
  tool_call_id: id,
  name: 'bash',
  ...fields,
});
const decision: ChatEntry = {
  type: 'routing-decision',
  role: 'routing-decision',
  content: null,
  requestedModelId: 'a',
  routedModelId: 'b',
};

describe('items', () => {
  it('join a stored turn: calls with their results, and the pieces of a reply between two other entries', () => {
    const locations = [{ path: '/a.ts', line: 3 }];
    const piece = (content: string): ChatMessage => ({ role: 'assistant', content, messageId: 'm' });
    const entries: ChatEntry[] = [
      { role: 'user', content: 'go', timestamp: 1 },
      piece('One '),
      {
        role: 'assistant',
        content: null,
        tool_calls: [{ id: 'c1', name: 'bash', args: { command: 'ls' }, locations, durationMs: 7 }],
      },
      tool('c1', { success: true }),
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
      decision,
      { type: 'assistant', content: 'three', messageId: 'm' },
      { type: 'tool', id: 'c2', name: 'subagent', args: {}, result: 'out' },
    ]);
    expect(entries, 'the input may be shared').toEqual(before);
  });

  it.each([
    ['unknown without a log', undefined, { handoff: true, success: true }],
    ['running while the log has no end', new Map(), { handoff: true, success: true, backgroundRunning: true }],
    ['failed when the log says so', new Map([['c', { isError: true }]]), { handoff: true, success: false }],
  ])('tell how a call in the background stands: %s', (_name, settles, expected) => {
    const [item] = toTranscriptItems(
      [tool('loaded-12-c', { success: true, details: { handoff: true } })],
      undefined,
      settles,
    );
    expect(item).toEqual({ type: 'tool', id: 'loaded-12-c', name: 'bash', args: {}, result: 'out', ...expected });
  });
});

describe('attachments of prompts from a log', () => {
  const prompt = (content: string, timestamp?: number, file?: string): UserChatMessage => ({
    role: 'user',
    content,
    ...(timestamp !== undefined && { timestamp }),
    ...(file && { attachments: [{ path: file }] }),
  });
  const files = (entries: ChatEntry[]) =>
    entries.map((entry) => ('attachments' in entry ? entry.attachments?.[0]?.path : undefined));

  it('come back by position, unless the times are too far apart', () => {
    const logged = [prompt('a', 10_000), prompt('b changed', 20_000), prompt('c', 40_001)];
    const stored = [prompt('a', 0, '1'), prompt('b', 20_000, '2'), prompt('c', 30_000, '3')];
    expect(files(mergeUserAttachments(logged, stored))).toEqual(['1', '2', undefined]);
  });

  it('come back by text when there are more prompts on one side', () => {
    const logged = [prompt('steer'), prompt('a\n<file path="1"/>'), prompt('b'), prompt('b')];
    const stored = [prompt('lost', 0, '0'), prompt('a', 0, '1'), prompt('b', 0, '2')];
    expect(files(mergeUserAttachments(logged, stored))).toEqual([undefined, '1', '2', undefined]);
  });
});
