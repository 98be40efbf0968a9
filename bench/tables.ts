// Measures how quickly a long table is sorted, compared with sorting the same cells in an array and showing them in a
// plain table.
import { setTimeout as delay } from 'node:timers/promises';
import { observe, untilShown } from './frames';
import { median, type Measurement } from './measurement';
import { switchSession, withSessions, write } from './panel';

const ROWS = 60_000;
const SHOWN_ROWS = 2000;
const ROUNDS = 5;

const SYLLABLES = ['ba', 'Lor', 'mi', 'ne', 'Sta', 'tu', 'vel', 'zo', 'en', 'Qui', 'ra'];

/** Returns a different word for each index, in no particular order. */
function word(index: number): string {
  let text = '';
  for (let rest = ROWS + ((index * 7919) % ROWS); rest > 0; rest = Math.floor(rest / SYLLABLES.length)) {
    text += SYLLABLES[rest % SYLLABLES.length];
  }
  return text;
}

const words = Array.from({ length: ROWS }, (_, index) => word(index));
const sorted = [...words].sort(new Intl.Collator().compare);

/** Sorts the same words, and shows the first of them in a plain table that covers the grid. */
const plainTable = `
  const grid = document.querySelector('[data-testid$="-grid"]');
  const { left, top, width, height } = grid.getBoundingClientRect();
  const place = document.body.appendChild(document.createElement('div'));
  place.style.cssText =
    \`position: fixed; left: \${left}px; top: \${top}px; width: \${width}px; height: \${height}px; overflow: auto\`;
  const texts = ${JSON.stringify(words)};
  const start = performance.timeOrigin + performance.now();
  texts.sort(new Intl.Collator().compare);
  const table = document.createElement('table');
  for (const text of texts.slice(0, ${SHOWN_ROWS})) table.insertRow().insertCell().textContent = text;
  place.append(table);
  let shownAt;
  await frames(() => true, (shown, now) => (shownAt = now));
  place.remove();
  return shownAt - start;
`;

export const benchSortingTable = (): Promise<Measurement> =>
  withSessions({ Words: (folder) => write(folder, { 'words.csv': `Word\n${words.join('\n')}\n` }) }, async (page) => {
    await switchSession(page, 'Words');
    await page.getByRole('button', { name: 'Files', exact: true }).click();
    await page.locator('[data-row="words.csv"]').click();
    const head = page.getByRole('columnheader', { name: 'Word' });
    await head.waitFor();
    // The list of files covers the table.
    await page.keyboard.press('Escape');
    await head.hover();
    const times: number[] = [];
    const bare: number[] = [];
    const firstIs = (text: string) => `document.querySelector('[data-testid$="-grid"] td').textContent === '${text}'`;
    for (let round = 0; round < ROUNDS; round++) {
      await delay(300);
      times.push(await untilShown(page, firstIs(sorted[0]!), () => head.click()));
      for (const first of [sorted.at(-1)!, words[0]!]) await untilShown(page, firstIs(first), () => head.click());
      await delay(300);
      bare.push(await (await observe<number>(page, plainTable))());
    }
    return {
      name: 'sorting 60,000 rows by a text column',
      unit: 'ms',
      value: median(times),
      base: median(bare),
      aim: { ratio: 1.5 },
      note: 'baseline: the same texts in a plain table',
    };
  });
