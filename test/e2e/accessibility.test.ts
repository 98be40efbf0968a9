// Checks each screen and dialog against the rules for accessible pages, in the light and the dark theme.
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import type { AxeResults } from 'axe-core';
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { provideDemoData } from '@/scripts/demoData';
import { useChats } from './conversation';
import { walkFirstRun, walkScreens } from './screens';

const { dir, start } = useChats();
const axe = readFileSync(createRequire(import.meta.url).resolve('axe-core/axe.min.js'), 'utf8');

// Faint text in the terminal comes from the program that runs there.
const CONTEXT = { exclude: ['.xterm-dim'] };
const ALL_RULES = {
  rules: {
    // Some controls display a value but are named after the setting. They provide the value as their description.
    'label-content-name-mismatch': { enabled: false },
    // This rule is slow, and its violations are never serious.
    region: { enabled: false },
  },
};

/** The themes only differ in their colours. */
const CONTRAST = { runOnly: ['color-contrast'] };
const THEMES = { dark: 'html.dark', light: 'html:not(.dark)' };
type Theme = keyof typeof THEMES;

async function faults(page: Page, theme: Theme, options: object): Promise<string[]> {
  await page.emulateMedia({ colorScheme: theme, reducedMotion: 'reduce' });
  await page.locator(THEMES[theme]).waitFor({ state: 'attached' });
  // Until then, the answers to a new request are pale, like disabled buttons.
  await expect.poll(() => page.locator('[data-settling]').count()).toBe(0);
  const run = [CONTEXT, { ...options, resultTypes: ['violations'], iframes: false }];
  const { violations } = await page.evaluate<AxeResults>(`axe.run(...${JSON.stringify(run)})`);
  return violations
    .filter(({ impact }) => impact === 'critical' || impact === 'serious')
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${theme}, ${id}: ${html.slice(0, 200)}`));
}

async function faultsByScreen(page: Page, walk: AsyncGenerator<string>): Promise<Record<string, string[]>> {
  await page.evaluate(axe);
  const found: Record<string, string[]> = {};
  let [theme, other]: [Theme, Theme] = ['dark', 'light'];
  for await (const screen of walk) {
    const here = [...(await faults(page, theme, ALL_RULES)), ...(await faults(page, other, CONTRAST))];
    if (here.length > 0) found[screen] = here;
    // Changing the theme takes as long as the check, so the next screen starts with the current theme.
    [theme, other] = [other, theme];
  }
  return found;
}

it('finds nothing that makes a screen inaccessible', async () => {
  await provideDemoData({ home: path.join(dir(), 'home'), dataDir: path.join(dir(), 'data/app-data') });
  // Nothing answers at this address, but it makes the form for feedback available.
  const env = { VEXEL_TEST_CRASH_DSN: 'http://key@127.0.0.1:1/1' };
  const { page } = await start({ delayMs: 0 }, { env });
  expect(await faultsByScreen(page, walkScreens(page))).toEqual({});
});

it('finds nothing that makes the first run inaccessible', async () => {
  const { page } = await start({ signedIn: false }, { firstRun: true });
  expect(await faultsByScreen(page, walkFirstRun(page))).toEqual({});
});
