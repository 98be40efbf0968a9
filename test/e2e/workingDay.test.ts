// Tests a whole day of work in the real window, and the next morning.
import { expect, it } from 'vitest';
import { loggedProblems, watchConsole } from './logs';
import { DAY, findEverything, useWorkingDays } from './workingDay';

const { start } = useWorkingDays();

it('completes a day of work without a warning, and restores everything the next morning', async () => {
  const evening = await start();
  const consoles = [watchConsole(evening.page)];
  for (const step of DAY) await step(evening.page);
  expect(await evening.quit()).toEqual({ code: 0, signal: null });

  const morning = await start();
  consoles.push(watchConsole(morning.page));
  await findEverything(morning.page);
  expect(await morning.quit()).toEqual({ code: 0, signal: null });
  expect([...consoles.flatMap((lines) => lines()), ...loggedProblems(morning)]).toEqual([]);
});
