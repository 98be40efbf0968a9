import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { FileStore } from './store';

let dir: string;
const open = () => new FileStore(() => join(dir, 'state.json'));

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'store-test-'));
});
afterEach(() => rmSync(dir, { recursive: true }));

it('keeps values across restarts, even if many are set at the same time', async () => {
  const store = open();
  await Promise.all([...Array(20).keys()].map((at) => store.set(`key${at}`, { at })));
  await store.set('key3', undefined);
  const next = open();
  expect([next.get('key0'), next.get('key3'), next.get('key19')]).toEqual([{ at: 0 }, undefined, { at: 19 }]);
  expect(readdirSync(dir)).toEqual(['state.json']);
});

it.each(['{"windowState": {"x"', '[1]', ''])(
  'starts with an empty store if the file is damaged, and keeps a copy of the file (%j)',
  async (text) => {
    writeFileSync(join(dir, 'state.json'), text);
    const store = open();
    expect(store.get('windowState')).toBeUndefined();
    await store.set('windowState', 1);
    expect(open().get('windowState')).toBe(1);
    expect(readdirSync(dir)).toEqual(['state.json', 'state.json.broken']);
  },
);
