// A virtual display with a window manager, and the same mouse and keyboard events that a user would cause.
import { execFile, spawn, spawnSync } from 'node:child_process';
import { promisify } from 'node:util';
import type { Locator } from 'playwright-core';
import { expect, onTestFinished } from 'vitest';
import { AS_ORDINARY_USER } from './application';

const run = promisify(execFile);

/** Returns why the display test can't run on this machine, or undefined if it can. */
export function whyNoDisplay(): string | undefined {
  const programs = ['Xvfb', 'openbox', 'xdotool'];
  const missing = programs.filter((program) => spawnSync('which', [program]).status !== 0).join(', ');
  if (missing) return `Not installed: ${missing}. On Debian, "npm test" installs it if root runs it.`;
  // The browser's sandbox needs namespaces too.
  const [program, ...args] = [...AS_ORDINARY_USER, 'unshare', '--user', 'true'];
  if (spawnSync(program!, args).status !== 0)
    return 'Ordinary users cannot create namespaces here, which the sandbox of the browser needs.';
  return undefined;
}

/** Opens a display for the running test, and closes it afterwards. */
export async function openDisplay() {
  // The server chooses a free display number. "-r" turns key repeat off, which would add letters on a busy machine.
  const args = ['-displayfd', '3', '-screen', '0', '1400x900x24', '-nolisten', 'tcp', '-noreset', '-r'];
  const server = spawn('Xvfb', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] });
  onTestFinished(() => void server.kill());
  const number = await new Promise<string>((resolve, reject) => {
    server.stdio[3]!.once('data', (data) => resolve(String(data).trim()));
    server.once('exit', () => reject(new Error('The display did not start.')));
  });
  const name = `:${number}`;
  const env = { ...process.env, DISPLAY: name };
  // The window manager exits when the display closes.
  spawn('openbox', ['--sm-disable'], { env, stdio: 'ignore' });
  const act = async (...command: string[]) => (await run('xdotool', command, { env })).stdout;
  const isManaged = () => act('get_num_desktops').then(Boolean, () => false);
  await expect.poll(isManaged).toBe(true);

  /** Moves the pointer to a point of the application's page. */
  async function point(x: number, y: number): Promise<void> {
    const window = (await act('search', '--onlyvisible', '--class', '^vexel-tavrin$')).trim();
    await act('mousemove', '--window', window, String(Math.round(x)), String(Math.round(y)));
  }

  return {
    name,
    point,
    async click(target: Locator): Promise<void> {
      // Waits until the target is visible, has stopped moving and is not covered.
      await target.click({ trial: true });
      const { x, y, width, height } = (await target.boundingBox())!;
      await point(x + width / 2, y + height / 2);
      await act('click', '1');
    },
    /** With 40 ms between two keys, this is as fast as a user types. */
    type: (text: string) => act('type', '--delay', '40', text),
    press: (key: string) => act('key', key),
    /** The id of the X window under the pointer. */
    windowAtPointer: async () => /WINDOW=(\d+)/.exec(await act('getmouselocation', '--shell'))?.[1],
  };
}
