import { expect, it } from 'vitest';
import { FreshRuns } from './sharedRuns';

it('never returns a result that is older than the request, and shares one run among all waiting callers', async () => {
  const runs = new FreshRuns<string>();
  let state = 'old';
  let count = 0;
  let release = () => {};
  const gate = new Promise<void>((resolve) => (release = resolve));
  const read = async () => {
    count++;
    const seen = state;
    await gate;
    return seen;
  };
  const first = runs.join('a', read);
  await expect.poll(() => count).toBe(1);
  state = 'new';
  const later = [runs.join('a', read), runs.join('a', read)];
  release();
  expect([await first, ...(await Promise.all(later)), count]).toEqual(['old', 'new', 'new', 2]);
});
