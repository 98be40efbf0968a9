import { expect, it } from 'vitest';
import { ReplayBuffer } from './replayBuffer';

it.each([
  ['small chunks', 10],
  ['one chunk larger than the buffer', 200_000],
])('keeps the newest 256 KiB of %s without cutting a character', (_name, piece) => {
  const text = Array.from({ length: 200_000 }, (_, index) => (index % 3 ? 'é' : String(index % 10))).join('');
  const buffer = new ReplayBuffer();
  for (let at = 0; at < text.length; at += piece) {
    buffer.add(text.slice(at, at + piece));
    if (at === 1000) expect(buffer.read()).toBe(text.slice(0, at + piece));
  }
  const held = buffer.read();
  expect(text.endsWith(held)).toBe(true);
  expect(256 * 1024 - Buffer.byteLength(held)).toBeOneOf([0, 1]);
});
