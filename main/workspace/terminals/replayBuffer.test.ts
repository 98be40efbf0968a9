import { Terminal } from '@xterm/headless';
import { expect, it } from 'vitest';
import { followSizeMarks, sizeMark } from '@/shared/utils/sizeMarks';
import { EMULATOR_OPTIONS } from '@/shared/utils/terminalEmulator';
import { ReplayBuffer } from './replayBuffer';

const SIZE = { cols: 80, rows: 24 };
const MODES = [1, 12, 25, 1002, 1006, 2004];
const ASK_FOR_MODES = MODES.map((mode) => `\x1b[?${mode}$p`).join('');

/** What a program prints, or a new size of its terminal. */
type Step = string | [cols: number, rows: number];

/** Returns what a terminal shows after these steps, or after it has replayed a buffer, and its answers about its modes. */
async function stateAfter(...steps: (Step | ReplayBuffer)[]) {
  const terminal = new Terminal({ ...EMULATOR_OPTIONS, ...SIZE });
  const answers: string[] = [];
  const print = (output: string) => new Promise<void>((resolve) => terminal.write(output, resolve));
  const lines = () => {
    const { active } = terminal.buffer;
    return Array.from({ length: SIZE.rows }, (_, row) => active.getLine(active.baseY + row)!.translateToString(true));
  };
  for (const step of steps) {
    if (typeof step === 'string') await print(step);
    else if (Array.isArray(step)) terminal.resize(...step);
    else {
      const restoreSize = followSizeMarks(terminal);
      await print(step.read());
      restoreSize();
    }
  }
  terminal.onData((answer) => answers.push(answer));
  // What follows depends on the cursor and on the region that scrolls.
  await print(`${ASK_FOR_MODES}, next\n\n`);
  const shown = lines();
  await print('\x1b[?1049lat the prompt');
  return { answers, shown, left: lines() };
}

const repeat = <T>(count: number, print: (index: number) => T) => Array.from({ length: count }, (_, i) => print(i));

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
    expect(await stateAfter(buffer)).toEqual(await stateAfter(text.slice(0, end)));
  }
  await expect.poll(() => buffer.read().length).toBeLessThan(400_000);
});

/** A prompt that fills three lines in a terminal with 40 columns. */
const PROMPT = 'prompt '.repeat(15);

it.each<[string, Step[]]>([
  [
    'a shell that draws its prompt again for each size',
    [
      `one\r\ntwo\r\n${PROMPT}`,
      ...repeat(500, (index): Step[] => [[40 + (index % 2), 24], `\x1b[2A\r\x1b[J${PROMPT}`]).flat(),
      [80, 24],
    ],
  ],
  [
    'a program that scrolls a part of the screen and is interrupted within escape sequences',
    ['\x1b[?1049h\x1b[2;9r\x1b[HTitle\x1b[', [80, 10], '9;1HStatus\n\n\x1b]0;A ti', [80, 24], 'tle\x07'],
  ],
  ['a program that asks for settings', ['\x1bP+q54', [80, 10], '4e\x1b\\Name\x1b(', [80, 24], 'BEnd']],
  ['a program that prints marks itself', [PROMPT, [40, 24], sizeMark('', 9, 9), PROMPT, [80, 24]]],
])('looks the same in another view after changes of the size: %s', async (_name, steps) => {
  const buffer = new ReplayBuffer(SIZE.cols, SIZE.rows);
  for (const step of steps) {
    if (typeof step === 'string') buffer.add(step);
    else buffer.resize(...step);
  }
  await expect.poll(() => buffer.read().split(PROMPT).length).toBeLessThan(200);
  expect(await stateAfter(buffer)).toEqual(await stateAfter(...steps));
});
