// Measures a terminal beside a conversation: how quickly it shows a program's output, and how quickly
// Ctrl+C ends a program.
import { setTimeout as delay } from 'node:timers/promises';
import { spawn } from '@lydell/node-pty';
import type { Page } from 'playwright-core';
import { observe, untilShown } from './frames';
import { bestOf, type Measurement, timed } from './measurement';
import { switchSession, withSessions } from './panel';

const ROUNDS = 2;
const LAST_LINE = 1_000_000;
const COUNT = `seq 1 ${LAST_LINE}`;
const PROMPT = 'ready';

/** The visible lines of the terminal. */
const LINES = `[...document.querySelectorAll('.xterm-rows > div')].map((row) => row.textContent.trim())`;
const COUNTED = `${LINES}.includes('${LAST_LINE}')`;
const PROMPTED = `${LINES}.findLast(Boolean) === '${PROMPT}'`;

export function withTerminal<T>(work: (page: Page, pid: number) => Promise<T>): Promise<T> {
  return withSessions({ Shell: () => {} }, async (page, pid) => {
    await switchSession(page, 'Shell');
    await page.getByRole('button', { name: 'Open new tab' }).click();
    await page.getByRole('menuitem', { name: 'Terminal' }).click();
    await page.getByRole('textbox', { name: 'Terminal input' }).and(page.locator(':focus')).waitFor();
    await page.keyboard.type(`PS1=${PROMPT}\n`);
    await page.evaluate(`frames(() => ${PROMPTED}, Boolean)`);
    return work(page, pid);
  });
}

async function runCount(page: Page): Promise<number> {
  await page.keyboard.type('clear\n');
  await page.evaluate(`frames(() => !${COUNTED}, Boolean)`);
  await page.keyboard.type(COUNT);
  return untilShown(page, COUNTED, () => page.keyboard.press('Enter'), 'keydown');
}

/**
 * Stops when the last line has arrived. The program keeps running until then, because the library loses the last output
 * of a program that has exited.
 */
const readBare = (): Promise<number> =>
  timed(async () => {
    const terminal = spawn('sh', ['-c', `${COUNT}; read -r line`], { cols: 80, rows: 24 });
    await new Promise<void>((resolve) => {
      let end = '';
      terminal.onData((text) => {
        end = (end + text).slice(-20);
        if (end.includes(String(LAST_LINE))) resolve();
      });
    });
    terminal.kill();
  });

/** Writes the text to the same widget without the application, on top of the visible one. */
const WRITE_BARE = `
  const [shown] = __terminals.values();
  const { cols, rows, options: { fontFamily, fontSize, scrollback } } = shown;
  const { left, top, width, height } = shown.element.getBoundingClientRect();
  const place = document.body.appendChild(document.createElement('div'));
  place.style.cssText = \`position: fixed; left: \${left}px; top: \${top}px; width: \${width}px; height: \${height}px\`;
  const terminal = new shown.constructor({ cols, rows, fontFamily, fontSize, scrollback });
  terminal.open(place);
  const text = Array.from({ length: ${LAST_LINE} }, (_, index) => index + 1 + '\\r\\n').join('');
  const start = performance.timeOrigin + performance.now();
  for (let at = 0; at < text.length; at += 65536) terminal.write(text.slice(at, at + 65536));
  let shownAt;
  const isShown = () => [...place.querySelectorAll('.xterm-rows > div')].some((row) => row.textContent.trim() === '${LAST_LINE}');
  await frames(isShown, (isShown, now) => isShown && (shownAt = now));
  terminal.dispose();
  place.remove();
  return shownAt - start;
`;

export function benchTerminalOutput(): Promise<Measurement> {
  return withTerminal(async (page) => ({
    name: `showing the output of "${COUNT}"`,
    unit: 'ms',
    ...(await bestOf(
      ROUNDS,
      () => runCount(page),
      async () => (await readBare()) + (await (await observe<number>(page, WRITE_BARE))()),
    )),
    aim: { ratio: 2.5 },
    note: 'baseline: reading it, and writing it to a widget',
  }));
}

/** Measures the time from Ctrl+C to the prompt after the program has run for a while. */
async function interrupt(page: Page, command: string, forMs: number): Promise<number> {
  await page.keyboard.type(`${command}\n`);
  await delay(forMs);
  await page.keyboard.down('Control');
  const time = await untilShown(page, PROMPTED, () => page.keyboard.press('c'), 'keydown');
  await page.keyboard.up('Control');
  return time;
}

export function benchInterrupting(): Promise<Measurement> {
  return withTerminal(async (page) => ({
    name: 'from Ctrl+C to the prompt, after 5 s of "yes"',
    unit: 'ms',
    ...(await bestOf(
      ROUNDS,
      () => interrupt(page, 'yes', 5000),
      () => interrupt(page, 'sleep 60', 1000),
    )),
    aim: { ratio: 5 },
    note: 'baseline: during "sleep"',
  }));
}
