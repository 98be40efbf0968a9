import { expect, it } from 'vitest';
import { KeyedQueue } from './keyedWriteQueue';

it('runs the tasks of one key in order, even if some fail, and does not block other keys', async () => {
  const queue = new KeyedQueue();
  const done: string[] = [];
  let release = () => {};
  const gate = new Promise<void>((resolve) => (release = resolve));
  const first = queue.enqueue('a', async () => {
    await gate;
    throw new Error('first');
  });
  const second = queue.enqueue('a', () => done.push('a2'));
  await queue.enqueue('b', () => done.push('b1'));
  expect(done).toEqual(['b1']);
  const idle = queue.idle().then(() => done.push('idle'));
  release();
  await expect(first).rejects.toThrow('first');
  expect(await second).toBe(2);
  await idle;
  expect(done).toEqual(['b1', 'a2', 'idle']);
});
