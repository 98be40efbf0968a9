import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import {
  appendCliSessionInfo,
  encodeCwdDir,
  parseEvent,
  readCliSessionJsonlRaw,
  resolveCliSessionPath,
} from './harnessLog';

let root: string;
beforeEach(() => {
  root = fs.mkdtempSync(path.join(os.tmpdir(), 'vexel-logs-'));
});
afterEach(() => fs.rmSync(root, { recursive: true, force: true }));

const CWD = '/home/u/app';
const put = (name: string, text = '') => {
  const file = path.join(root, encodeCwdDir(CWD), name);
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, text);
  return file;
};

it.each([
  ['/Users/ana/src/app', '--Users-ana-src-app--'],
  ['C:\\work\\app', '--C--work-app--'],
  ['/home/u/a:b/c', '--home-u-a-b-c--'],
  ['proj/x', '--proj-x--'],
  ['//srv/x', '---srv-x--'],
])('stores the logs of %s in %s', (cwd, folder) => expect(encodeCwdDir(cwd)).toBe(folder));

it('finds a log by its session id after any prefix, but ignores links and other sessions', async () => {
  const other = put('xabc.jsonl');
  fs.symlinkSync(other, path.join(path.dirname(other), 'abc.jsonl'));
  expect(await resolveCliSessionPath(CWD, 'abc', root)).toBeNull();
  const file = put('1700000000000_abc.jsonl', 'text');
  expect(await resolveCliSessionPath(CWD, 'abc', root)).toBe(file);
  expect(String(await readCliSessionJsonlRaw(CWD, 'abc', root))).toBe('text');
  expect(await readCliSessionJsonlRaw('/elsewhere', 'abc', root)).toBeNull();
});

const timestamp = '2025-01-01T00:00:00.000Z';
it.each<[string, object | string, object | null]>([
  ['invalid JSON', '{"type": "mess', null],
  [
    'a record after one that was cut off',
    `{"type":"message","message":{"content":[{"type":"text","text":"x"}],"ti${JSON.stringify({ type: 'custom', timestamp, customType: 'x' })}`,
    { customType: 'x' },
  ],
  ['an invalid date', { type: 'message', timestamp: 'soon' }, null],
  ['null as data', { type: 'custom', timestamp, customType: 'x', data: null }, { customType: 'x', data: null }],
  ['a text instead of a number', { type: 'compaction', timestamp, tokensBefore: '9' }, { tokensBefore: undefined }],
  [
    'unknown values in a message',
    { type: 'message', timestamp, message: { role: 'assistant', content: 'x', stopReason: 'tired', model: 'auto' } },
    { message: { role: 'assistant', content: [], stopReason: undefined, requestedModel: 'auto' } },
  ],
])('reads a line with %s', (_name, line, expected) => {
  const event = parseEvent(typeof line === 'string' ? line : JSON.stringify(line));
  if (expected) expect(event).toMatchObject(expected);
  else expect(event).toBeNull();
});

describe('a title', () => {
  const lines = (file: string) => fs.readFileSync(file, 'utf8').split('\n');

  it('is added after the last record and refers to it, even if two titles are written at the same time', async () => {
    const file = put('abc.jsonl', `${JSON.stringify({ type: 'session', id: 'abc', timestamp })}\n`);
    await Promise.all([
      appendCliSessionInfo(CWD, 'abc', 'One', root),
      appendCliSessionInfo(CWD, 'abc', 'Two "2"', root),
    ]);
    const [, one, two, end] = lines(file);
    expect(end).toBe('');
    const first = JSON.parse(one!) as { id: string };
    expect(Object.keys(first)).toEqual(['type', 'id', 'parentId', 'timestamp', 'name']);
    expect(first).toMatchObject({
      type: 'session_info',
      id: expect.stringMatching(/^[0-9a-f]{8}$/) as string,
      parentId: 'abc',
      name: 'One',
    });
    expect(JSON.parse(two!)).toMatchObject({ parentId: first.id, name: 'Two "2"' });
  });

  it.each([
    ['cut off', '{"type": "mess'],
    ['longer than the part that is searched', JSON.stringify({ id: 'x', text: 'y'.repeat(70_000) })],
  ])('starts a new line after one that is %s', async (_name, last) => {
    const file = put('abc.jsonl', last);
    await appendCliSessionInfo(CWD, 'abc', 'Title', root);
    const [before, title] = lines(file);
    expect(before).toBe(last);
    expect(JSON.parse(title!)).not.toHaveProperty('parentId');
  });

  it('creates no log for a title', async () => {
    await appendCliSessionInfo(CWD, 'abc', 'Title', root);
    expect(fs.readdirSync(root)).toEqual([]);
  });
});
