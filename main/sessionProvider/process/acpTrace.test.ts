import { describe, expect, it } from 'vitest';
import { CredentialMask, describeMessage, type AcpTraceRecord } from './acpTrace';

describe('a trace record', () => {
  const base: AcpTraceRecord = { ts: '', dir: 'in', connection: 'conn-1', seq: 1, frameType: 'notification' };
  it.each([
    [
      {
        method: 'session/prompt',
        id: 3,
        params: {
          sessionId: 's',
          prompt: [
            { type: 'text', text: 'hello' },
            { type: 'image', data: 'secret' },
          ],
        },
      },
      { method: 'session/prompt', rpcId: 3, acpSessionId: 's', parts: [{ type: 'text', size: 5 }, { type: 'image' }] },
    ],
    [
      {
        method: 'session/update',
        params: {
          sessionId: 's',
          update: {
            sessionUpdate: 'tool_call',
            kind: 'execute',
            title: 'secret',
            content: [{ type: 'content', content: { type: 'text', text: 'four' } }],
          },
        },
      },
      {
        method: 'session/update',
        acpSessionId: 's',
        updateKind: 'tool_call',
        toolKind: 'execute',
        parts: [{ type: 'text', size: 4 }],
      },
    ],
    [
      { id: 4, result: { stopReason: 'end_turn', note: 'secret' } },
      { rpcId: 4, stopReason: 'end_turn' },
    ],
    [
      { id: 5, error: { code: -32603, message: 'secret', data: { kind: 'rate_limit', httpStatusCode: 700 } } },
      { rpcId: 5, hasErrorData: true, errorCode: -32603, turnErrorKind: 'rate_limit' },
    ],
  ])('contains the structure of %o but not its content', (message, shape) => {
    expect(describeMessage({ ...base }, message)).toEqual({ ...base, ...shape });
  });
});

it('masks an exported credential wherever the output is split', () => {
  const line = '{"id":1,"result":{"credential" : "se\\"cr\\\\et","orgId":"cred"}}\n{"credentials":"shown"}';
  const masked = '{"id":1,"result":{"credential" : "***","orgId":"cred"}}\n{"credentials":"shown"}';
  for (let first = 0; first <= line.length; first += 1) {
    for (let second = first; second <= line.length; second += 1) {
      const mask = new CredentialMask();
      const shown = [line.slice(0, first), line.slice(first, second), line.slice(second), ' ']
        .map((chunk) => mask.push(chunk))
        .join('');
      expect(shown, `cut at ${first} and ${second}`).toBe(`${masked} `);
    }
  }
});
