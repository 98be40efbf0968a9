import { expect, it } from 'vitest';
import type { AgentStatus } from '@/shared/types/agentStatus';
import { extractOsc777Statuses } from './extractStatuses';

const PREFIX = '\x1b]777;vexel-agent-lifecycle;';
const encode = (value: unknown) => `${PREFIX}${Buffer.from(JSON.stringify(value)).toString('base64')}\x07`;
const running: AgentStatus = { type: 'agent_running', sessionId: 'é' };
const record = encode(running);

/** Returns what each chunk shows, all statuses found, and what is held back at the end. */
function read(chunks: string[]) {
  let carry = '';
  const statuses: AgentStatus[] = [];
  const shown = chunks.map((chunk) => {
    const result = extractOsc777Statuses(chunk, carry);
    carry = result.remaining;
    statuses.push(...result.statuses);
    return result.stripped;
  });
  return { shown, statuses, carry };
}

it.each([
  ['whole, between texts', [`a${record}b${record}c`], ['abc'], 2],
  ['over three chunks', [`a${record.slice(0, 40)}`, record.slice(40, 50), `${record.slice(50)}b`], ['a', '', 'b'], 1],
  ['over two chunks, split in its prefix', ['a\x1b]7', `${record.slice(3)}b`], ['a', 'b'], 1],
  ['with its end in a separate chunk', [record.slice(0, -1), '\x07'], ['', ''], 1],
  ['after a sequence that only begins like one', ['a\x1b]7', `77;other\x07${record}`], ['a', '\x1b]777;other\x07'], 1],
  ['that is invalid', [`a${PREFIX}!\x07b${encode({ type: 'agent_running' })}c`], ['abc'], 0],
])('handles a record %s', (_, chunks, shown, found) => {
  expect(read(chunks)).toEqual({ shown, statuses: Array(found).fill(running), carry: '' });
});

it('finds every record wherever the output is split', () => {
  const output = `one\x1b[31mtwo${record}\x1b${record}three`;
  for (let size = 1; size < output.length; size += 1) {
    const { shown, statuses } = read(output.match(new RegExp(`[^]{1,${size}}`, 'g')) ?? []);
    expect([shown.join(''), statuses.length]).toEqual(['one\x1b[31mtwo\x1bthree', 2]);
  }
});

it('shows text that looks like a record without an end', () => {
  const chunks = [`a${PREFIX}`, ...Array<string>(100).fill('x'.repeat(1000))];
  const { shown, carry } = read(chunks);
  expect(shown.join('')).toBe(chunks.join(''));
  expect(carry).toBe('');
});
