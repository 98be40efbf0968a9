import { expect, it } from 'vitest';
import { readStoredMessages } from '@/shared/types/storedMessages';
import { permissionRequestSchema, readSessionNotification } from './updates';

const locations = [{ path: true }, null, { path: 'a.ts', line: 'one' }, { path: 'b.ts', line: 2 }];
const usable = [{ path: 'a.ts' }, { path: 'b.ts', line: 2 }];

it('drops invalid fields of an update and keeps the rest', () => {
  const read = (update: object) => readSessionNotification({ sessionId: 's', update })?.update;
  const call = { sessionUpdate: 'tool_call_update', toolCallId: 't', name: null, newer: 1 };
  expect(read({ ...call, title: {}, locations })).toStrictEqual({ ...call, locations: usable });
  expect(read({ ...call, toolCallId: 7 })).toBeUndefined();
  expect(read({ sessionUpdate: 'newer_kind', a: 1 })).toEqual({ sessionUpdate: 'newer_kind', a: 1 });
});

it('keeps only valid options, and rejects a request that has none', () => {
  const read = (...options: object[]) => permissionRequestSchema.safeParse({ sessionId: 's', toolCall: {}, options });
  const option = { optionId: 'no', name: 'Reject', kind: 'reject_once' };
  expect(read({ ...option, name: {} }, option).data?.options).toEqual([option]);
  expect(read({ ...option, kind: 'maybe' }).success).toBe(false);
});

it('keeps the text of stored messages, and fields that it does not know', () => {
  const call = { id: 't', name: 'read', args: {} };
  const foreign = { role: 'system', content: 'Newer' };
  expect(
    readStoredMessages([
      null,
      {
        role: 'user',
        content: 'Hi',
        timestamp: 'now',
        attachments: [7, { path: 'a', size: -1, blobId: 'b' }],
        newer: 1,
      },
      { role: 'assistant', content: 'Ho', tool_calls: [{ ...call, locations }] },
      foreign,
    ]),
  ).toStrictEqual([
    { role: 'user', content: 'Hi', attachments: [{ path: 'a', blobId: 'b' }], newer: 1 },
    { role: 'assistant', content: 'Ho', tool_calls: [{ ...call, locations: usable }] },
    foreign,
  ]);
});
