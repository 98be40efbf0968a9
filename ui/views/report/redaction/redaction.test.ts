import { expect, it } from 'vitest';
import { redactHarnessJsonl } from './redactHarnessJsonl';
import { redactSessionJson } from './redactSessionJson';
import { redactStringsDeep } from './redactValues';

const X = '<redacted>';
const session = (record: unknown): unknown => JSON.parse(redactSessionJson(JSON.stringify(record)));
const log = (event: unknown): unknown => JSON.parse(redactHarnessJsonl(JSON.stringify(event)));

it.each([
  ['2024-05-01T10:00:00Z', true],
  ['2024-05-01T10:00:00.123+02:00', true],
  ['2024-05-01T10:00:00+0200', true],
  ['2024-05-01T10:00:00', true],
  ['2024-05-01', false],
  [' 2024-05-01T10:00:00Z', false],
  ['2024-05-01T10:00:00Z\n', false],
  ['2024-05-01t10:00:00z', false],
])('recognises %j as a timestamp: %s', (text, stays) => {
  expect(redactStringsDeep([text])).toEqual([stays ? text : X]);
});

it.each<[string, unknown, unknown]>([
  [
    'the record and its nested values',
    {
      id: 's',
      title: 'T',
      cwd: '/w',
      createdAt: 'c',
      scheduledRun: { taskId: 't', id: 'r', at: '2024-05-01T10:00:00Z' },
    },
    { id: 's', title: X, cwd: X, createdAt: 'c', scheduledRun: { taskId: X, id: 'r', at: '2024-05-01T10:00:00Z' } },
  ],
  [
    'messages, even if they look like a timestamp',
    {
      messages: [{ role: 'user', content: '2024-05-01T10:00:00Z', timestamp: 5 }, { content: { a: 'x', n: 1 } }, 'odd'],
    },
    {
      messages: [
        { role: 'user', content: X, timestamp: 5 },
        { content: { a: X, n: 1 } },
        { role: 'unknown', content: X },
      ],
    },
  ],
  [
    'blocks, in which only a tool call keeps its name',
    {
      messages: [
        {
          content: [
            { type: 'text', text: 'x', name: 'n' },
            { type: 'toolCall', id: 'c', name: 'bash', arguments: { command: 'x', id: 'y' } },
            'odd',
          ],
        },
      ],
    },
    {
      messages: [
        {
          content: [
            { type: 'text', text: X, name: X },
            { type: 'toolCall', id: 'c', name: 'bash', arguments: { command: X, id: X } },
            X,
          ],
        },
      ],
    },
  ],
  [
    'tool calls',
    {
      messages: [
        {
          tool_calls: [
            {
              id: 'c',
              name: 'edit',
              durationMs: 3,
              args: { path: 'x', n: 1 },
              result: { ok: 1 },
              locations: [{ path: 'p', line: 4 }],
            },
            'odd',
          ],
        },
      ],
    },
    {
      messages: [
        {
          tool_calls: [
            {
              id: 'c',
              name: 'edit',
              durationMs: 3,
              args: { path: X, n: 1 },
              result: X,
              locations: [{ path: X, line: 4 }],
            },
            X,
          ],
        },
      ],
    },
  ],
  [
    'names of files, and user data in keys',
    {
      messages: [
        { name: 'edit', attachments: [{ name: 'a.md', size: 2 }], details: { '/w/a.md': 1, 'Which one?': 'x' } },
      ],
    },
    { messages: [{ name: 'edit', attachments: [{ name: X, size: 2 }], details: { [`${X} 0`]: 1, [`${X} 1`]: X } }] },
  ],
  ['not a record', [], { error: 'unexpected session shape' }],
])('redacts a session file: %s', (_, record, reduced) => {
  expect(session(record)).toEqual(reduced);
});

it.each<[string, unknown, unknown]>([
  [
    'session',
    { type: 'session', version: 3, workIds: ['w'], cwd: '/w' },
    { type: 'session', version: 3, workIds: ['w'], cwd: X },
  ],
  [
    'model change',
    { type: 'model_change', provider: 'p', modelId: 'm', note: 'x' },
    { type: 'model_change', provider: 'p', modelId: 'm', note: X },
  ],
  [
    'message',
    {
      type: 'message',
      message: {
        model: 'm',
        stopReason: 's',
        content: [{ type: 'thinking', thinking: 'x', thinkingLevel: 'high' }],
        usage: { n: 1, t: 'x' },
      },
    },
    {
      type: 'message',
      message: {
        model: 'm',
        stopReason: 's',
        content: [{ type: 'thinking', thinking: X, thinkingLevel: 'high' }],
        usage: { n: 1, t: X },
      },
    },
  ],
  [
    'tool result',
    { type: 'message', message: { toolCallId: 'c', details: { customer: { id: 'x' } } } },
    { type: 'message', message: { toolCallId: 'c', details: { customer: { id: X } } } },
  ],
  [
    'context assembly',
    {
      type: 'custom',
      customType: 'context_assembly',
      data: {
        reason: 'r',
        components: [
          { kind: 'skill', name: 'slug', tokens: 9 },
          { kind: 'file', name: 'a.ts' },
        ],
      },
    },
    {
      type: 'custom',
      customType: 'context_assembly',
      data: {
        reason: 'r',
        components: [
          { kind: 'skill', name: 'slug', tokens: 9 },
          { kind: 'file', name: X },
        ],
      },
    },
  ],
  [
    'custom data',
    {
      type: 'custom',
      customType: 'debug',
      data: { mode: 'm', name: 'n', sub: { name: 'x' }, toolCalls: [{ id: 'i', name: 't', args: 'x' }] },
    },
    {
      type: 'custom',
      customType: 'debug',
      data: { mode: 'm', name: 'n', sub: { name: X }, toolCalls: [{ id: 'i', name: 't', args: X }] },
    },
  ],
  [
    'custom message',
    {
      type: 'custom_message',
      customType: 'hint',
      content: [{ type: 'text', id: 'b', text: 'x' }],
      details: { reason: 'r', note: 'x' },
    },
    {
      type: 'custom_message',
      customType: 'hint',
      content: [{ type: 'text', id: 'b', text: X }],
      details: { reason: 'r', note: X },
    },
  ],
  ['other', { type: 'session_info', id: 'i', name: 'x' }, { type: 'session_info', id: 'i', name: X }],
])("redacts an event of the agent's log: %s", (_, event, reduced) => {
  expect(log(event)).toEqual(reduced);
});

it('replaces what it can’t read with the reason, and continues', () => {
  expect(JSON.parse(redactSessionJson('{'))).toEqual({ error: 'unparseable session file' });
  expect(redactHarnessJsonl('')).toBe('');
  expect(redactHarnessJsonl('{"id":"a"}\r\n \n[]\n{x\n{"id":"b"}\n').split('\n')).toEqual([
    '{"id":"a"}',
    '{"error":"unexpected event shape"}',
    '{"error":"unparseable event"}',
    '{"id":"b"}',
  ]);
  const deep = `${'{"a":'.repeat(100_000)}1${'}'.repeat(100_000)}`;
  expect(JSON.parse(redactSessionJson(deep))).toHaveProperty('error');
});
