// A whole day of work in the real window, and the next morning.
import { expect, it } from 'vitest';
import { DAY, useWorkingDays } from './workingDay';

const { start } = useWorkingDays();

it('goes through a day of work', async () => {
  const app = await start();
  for (const step of DAY) await step(app.page);
  expect(await app.quit()).toEqual({ code: 0, signal: null });
}, 120_000);
