import { Terminal } from '@xterm/headless';
import { expect, it } from 'vitest';
import { EMULATOR_OPTIONS } from '@/shared/utils/terminalEmulator';
import { ReplayBuffer } from './replayBuffer';

const SIZE = { cols: 80, rows: 24 };
const MODES = [1, 12, 25, 1002, 1006, 2004];
const ASK_FOR_MODES = MODES.map((mode) => `\x1b[?${mode}$p`).join('');

/** Returns what a terminal shows after it has printed the text, and its answers about its modes. */
async function stateAfter(text: string) {
  const terminal = new Terminal({ ...EMULATOR_OPTIONS, ...SIZE });
  const answers: string[] = [];
  const print = (output: string) => new Promise<void>((resolve) => terminal.write(output, resolve));
  const lines = () => {
    const { active } = terminal.buffer;
    return Array.from({ length: SIZE.rows }, (_, row) => active.getLine(active.baseY + row)!.translateToString(true));
  };
  await print(text);
  terminal.onData((answer) => answers.push(answer));
  // What follows depends on the cursor and on the region that scrolls.
  await print(`${ASK_FOR_MODES}, next\n\n`);
  const shown = lines();
  await print('\x1b[?1049lat the prompt');
  return { answers, shown, left: lines() };
}

const repeat = (count: number, print: (index: number) => string) => Array.from({ length: count }, (_, i) => print(i));

it.each([
  [
    'a program that uses the whole screen',
    [
      ...repeat(100, (index) => `line ${index}\r\n`),
      '\x1b[?1049h\x1b[?1;1002;1006;2004h\x1b[?12;25l\x1b[HTitle\x1b[24;1HStatus\x1b[2;23r',
      ...repeat(30_000, (index) => `\x1b[23;1H\x1b[3${index % 8}mrow ${index}\n`),
    ],
  ],
  [
    'a status that is drawn at a saved position',
    ['Status: \x1b7', ...repeat(20_000, (index) => `\x1b8${index} \x1b[32mdone\x1b[m\x1b[K`)],
  ],
  ['lines of text', ['\x1b[?2004h$ \x1b[32m', ...repeat(60_000, (index) => `\x1b[1mline\x1b[m ${index}\r\n`)]],
])('reproduces the terminal at any moment of %s', async (_name, output) => {
  const text = output.join('');
  const buffer = new ReplayBuffer(SIZE.cols, SIZE.rows);
  // The steps end within escape sequences.
  for (let end = 0; end < text.length;) {
    const start = end;
    end += 90_007;
    buffer.add(text.slice(start, end));
    expect(await stateAfter(buffer.read())).toEqual(await stateAfter(text.slice(0, end)));
  }
  await expect.poll(() => buffer.read().length).toBeLessThan(400_000);
});

it('ends the scrolling region when the size changes, as a terminal does', async () => {
  const [before, after] = ['\x1b[HTitle\x1b[', '24;1HStatus\n\n'];
  const buffer = new ReplayBuffer(SIZE.cols, 10);
  buffer.add(`\x1b[?1049h\x1b[2;9r${before}`);
  buffer.resize(SIZE.cols, SIZE.rows);
  buffer.add(after);
  expect(await stateAfter(buffer.read())).toEqual(await stateAfter(`\x1b[?1049h${before}${after}`));
});
