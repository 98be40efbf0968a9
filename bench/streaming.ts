// Measures the path of a reply from the agent to the screen.
import type { Page } from 'playwright-core';
import { gateIn } from '@/test/doubles/harness/gate';
import { DIAGRAMS, fenced } from '@/test/doubles/harness/scenes/diagrams';
import { LONG_BLOCKS, markdown, tokens } from '@/test/doubles/harness/texts';
import { withBareAgent } from './bareAgent';
import { installFrames, observe, threadTime } from './frames';
import { inTemporaryFolder, median, type Measurement, percentile } from './measurement';
import { withApplication, withNewApplication } from './windows';

/** Starts a chat with a prompt that tells the scripted agent what to do. */
export async function send(page: Page, prompt: string): Promise<void> {
  await page.getByRole('textbox', { name: 'New chat prompt input' }).fill(prompt);
  await page.keyboard.press('Enter');
}

const CHUNKS = 150;

/** Measures the time from the agent sending a chunk to the frame that shows it, and the time between frames. */
export async function timeChunks(page: Page, prompt: (text: string) => Promise<void>) {
  await installFrames(page);
  const shown = await observe<{ delays: number[]; intervals: number[] }>(
    page,
    `
    const delays = [], intervals = [];
    let shown = -1, last = 0;
    await frames(conversationText, (text, now) => {
      if (shown >= 0) intervals.push(now - last);
      last = now;
      for (const [, index, sent] of text.matchAll(/\\[(\\d+):([\\d.]+)\\]/g)) {
        if (Number(index) <= shown) continue;
        shown = Number(index);
        delays.push(now - Number(sent));
      }
      return shown === ${CHUNKS - 1};
    });
    return { delays, intervals };
  `,
  );
  await prompt(`ticks ${CHUNKS} 47`);
  return shown();
}

export function benchChunks(): Promise<Measurement[]> {
  return withNewApplication(async ({ page }) => {
    const { delays, intervals } = await timeChunks(page, (text) => send(page, text));
    // Ignore the first chunks, during which the reply is created.
    const steady = delays.slice(10);
    const base = median(intervals);
    const aim = { ratio: 2 };
    return [
      {
        name: 'a chunk from the agent to the screen, median',
        unit: 'ms',
        value: median(steady),
        base,
        aim,
        note: 'baseline: a frame',
      },
      { name: 'the same, 95th percentile', unit: 'ms', value: percentile(steady, 0.95), base, aim },
    ];
  });
}

const FLOOD = 100_000;

const FLOOD_PROMPT = `flood ${FLOOD} 0`;

/** Measures the time from the first token that reaches the page to the frame that shows the last one. */
export async function timeFlood(page: Page, prompt: (text: string) => Promise<void>): Promise<number> {
  const { length } = tokens(FLOOD).join('');
  await installFrames(page);
  const shown = await observe<number>(
    page,
    `
    let first = 0, length = 0;
    await new Promise((resolve) => vexel.onMessage((event) => {
      if (event.type !== 'streamToken') return;
      first ||= performance.now();
      length += event.token.length;
      if (length >= ${length}) resolve();
    }));
    await frames(() => {}, () => true);
    return performance.now() - first;
  `,
  );
  await prompt(FLOOD_PROMPT);
  return shown();
}

/** Measures tokens at full speed, compared with a simple loop that reads the same agent's output. */
export async function benchFlood(): Promise<Measurement> {
  const value = await withNewApplication(({ page }) => timeFlood(page, (text) => send(page, text)));
  const base = await inTemporaryFolder((dir) => readBare(FLOOD_PROMPT, dir));
  return {
    name: '100,000 tokens at full speed',
    unit: 'ms',
    value,
    base,
    note: 'baseline: a loop that reads the lines',
  };
}

/** Measures the time from the agent's first chunk to the end of the turn. */
function readBare(prompt: string, home: string): Promise<number> {
  return withBareAgent(home, async (ask) => {
    const { sessionId } = await ask('session/new', { cwd: home, mcpServers: [] });
    let first = 0;
    await ask('session/prompt', { sessionId, prompt: [{ type: 'text', text: prompt }] }, (line) => {
      if (line.includes('agent_message_chunk')) first ||= performance.now();
    });
    return performance.now() - first;
  });
}

const REPLY_LENGTH = 60_000;
/** This many characters are measured at both ends of the reply. They contain each type of content once. */
const SPAN = 1_500;
const CHUNK_MS = 20;

export const benchGrowth = (): Promise<Measurement> =>
  measureGrowth('work per chunk at the end of 60,000 characters', markdown(REPLY_LENGTH), 1.5);

/** One measurement for each type of reply that is a single block. */
export const SHAPE_BENCHES = Object.fromEntries(
  Object.entries(LONG_BLOCKS).map(([shape, line]) => [
    `streaming one block: ${shape}`,
    () => {
      let text = '';
      for (let index = 0; text.length < REPLY_LENGTH; index += 1) text += line(index);
      return measureGrowth(`the same for ${shape}`, text, 2);
    },
  ]),
);

/** Compares the same chunks near the start and at the end of one long reply. */
async function measureGrowth(name: string, text: string, ratio: number): Promise<Measurement> {
  const [base, value = Number.NaN] = await workPerChunk(text, [SPAN, REPLY_LENGTH - SPAN]);
  return { name, unit: 'ms', value, base, aim: { ratio }, note: 'baseline: at the start' };
}

/** Compares the same chunks below ten diagrams and below ten paragraphs. */
export async function benchDiagrams(): Promise<Measurement> {
  const below = async (block: (source: string) => string, ready?: (page: Page) => Promise<void>) => {
    const head = `${Object.values(DIAGRAMS).slice(0, 10).map(block).join('\n\n')}\n\n`;
    const [work = Number.NaN] = await workPerChunk(head + markdown(SPAN), [head.length], ready);
    return work;
  };
  const allDrawn = (page: Page) => page.locator('.markdown-diagram-picture').nth(9).waitFor();
  // Long enough that both replies fill the window and scroll while they grow.
  const paragraph = () => 'A paragraph of plain words, such as most replies are made of. '.repeat(8);
  return {
    name: 'work per chunk below ten diagrams',
    unit: 'ms',
    value: await below(fenced, allDrawn),
    base: await below(paragraph),
    aim: { ratio: 1.2 },
    note: 'baseline: below ten paragraphs',
  };
}

/**
 * Returns the page's work per chunk in each span of a reply. The spans arrive at the speed of a model, and the text
 * between them immediately. The first span waits until the page is `ready`.
 */
function workPerChunk(text: string, spans: number[], ready?: (page: Page) => Promise<void>): Promise<number[]> {
  return inTemporaryFolder((dir) => {
    const gate = gateIn(dir);
    const steps = spans.flatMap((start, index) => [
      { say: text.slice(index === 0 ? 0 : spans[index - 1]! + SPAN, start), delayMs: 0 },
      { gate: gate.file },
      { wait: 1000 },
      { say: text.slice(start, start + SPAN), delayMs: CHUNK_MS },
      { wait: 1000 },
    ]);
    return withApplication(
      dir,
      async ({ page }) => {
        const worked = await threadTime(page);
        await page.evaluate(`(() => {
      let length = 0, chunks = 0;
      const waiting = new Map();
      vexel.onMessage((event) => {
        if (event.type !== 'streamToken') return;
        length += event.token.length;
        chunks += 1;
        for (const [from, resolve] of waiting) if (length >= from && waiting.delete(from)) resolve(chunks);
      });
      globalThis.received = (from) => new Promise((resolve) => waiting.set(from, resolve));
    })()`);
        const perChunk = async (from: number) => {
          const first = await page.evaluate<number>(`received(${from + 1})`);
          const before = await worked();
          const last = await page.evaluate<number>(`received(${from + SPAN})`);
          return ((await worked()) - before) / (last - first);
        };
        const measured = Promise.all(spans.map(perChunk));
        await send(page, 'Write at length.');
        await ready?.(page);
        gate.open();
        return measured;
      },
      { VEXEL_SCRIPT: JSON.stringify({ prompts: [steps] }) },
    );
  });
}
