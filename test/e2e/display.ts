// A display of its own that nobody sees, with a window manager, and a person's hands on its mouse and keyboard.
import { execFile, spawn, spawnSync } from 'node:child_process';
import { promisify } from 'node:util';
import type { Locator } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import { AS_ORDINARY_USER } from './application';

const run = promisify(execFile);

/** Why this computer can have no such display; nothing if it can. */
export function whyNoDisplay(): string | undefined {
  const programs = ['Xvfb', 'openbox', 'xdotool'];
  const missing = programs.filter((program) => spawnSync('which', [program]).status !== 0).join(', ');
  if (missing) return `Not installed: ${missing}. Root on Debian and its kin gets it by "npm test".`;
  // The browser keeps an ordinary user's pages apart in the same way.
  const [program, ...args] = [...AS_ORDINARY_USER, 'unshare', '--user', 'true'];
  if (spawnSync(program!, args).status !== 0) return 'This system lets nobody have namespaces of their own.';
  return undefined;
}

/** For the running test, and closed after it. */
export async function openDisplay() {
  // It takes a number that is free, and no key repeats itself when a busy computer is late to let go of it.
  const args = ['-displayfd', '3', '-screen', '0', '1400x900x24', '-nolisten', 'tcp', '-noreset', '-r'];
  const server = spawn('Xvfb', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
  onTestFinished(() => void server.kill());
  const number = await new Promise<string>((resolve, reject) => {
    server.stdio[3]!.once('data', (data) => resolve(String(data).trim()));
    server.once('exit', () => reject(new Error('The display did not start.')));
  });
  const name = `:${number}`;
  const env = { ...process.env, DISPLAY: name };
  // Ends with the display.
  spawn('openbox', ['--sm-disable'], { env, stdio: 'ignore' });
  const act = async (...command: string[]) => (await run('xdotool', command, { env })).stdout;
  const isManaged = () => act('get_num_desktops').then(Boolean, () => false);
  await expect.poll(isManaged).toBe(true);

  /** Over a point of the application's page. */
  async function point(x: number, y: number): Promise<void> {
    const window = (await act('search', '--onlyvisible', '--class', '^vexel-tavrin$')).trim();
    await act('mousemove', '--window', window, String(Math.round(x)), String(Math.round(y)));
  }

  return {
    name,
    point,
    async click(target: Locator): Promise<void> {
      // Waits until it is there, stands still and is covered by nothing.
      await target.click({ trial: true });
      const { x, y, width, height } = (await target.boundingBox())!;
      await point(x + width / 2, y + height / 2);
      await act('click', '1');
    },
    type: (text: string) => act('type', text),
    press: (key: string) => act('key', key),
    /** Of all windows on the display, the one under the pointer. */
    windowAtPointer: async () => /WINDOW=(\d+)/.exec(await act('getmouselocation', '--shell'))?.[1],
  };
}
