// Measures the page's work for a subagent that has already done a lot.
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { gateIn } from '@/test/doubles/harness/gate';
import { threadTime } from './frames';
import { inTemporaryFolder, type Measurement } from './measurement';
import { send } from './streaming';
import { withApplication } from './windows';

/** The agent sends two words in each update. */
const UPDATES = 20_000;
/** The number of updates in a reply, after which the subagent reads a file. The first and last replies are measured. */
const SPAN = 200;
const UPDATE_MS = 30;

/**
 * Reply 3 begins "3 word0 3 word1". Every tenth word ends a paragraph, so a reply has 20
 * paragraphs.
 */
const reply = (index: number): string =>
  Array.from({ length: SPAN }, (_, word) => `${index} word${word}${word % 10 === 9 ? '.\n\n' : ' '}`).join('');

export const benchSubagent = (): Promise<Measurement> =>
  inTemporaryFolder((dir) => {
    const gate = gateIn(dir);
    // 20,000 / 200 gives 100 replies, with indexes 0 to 99.
    const replies = Array.from({ length: UPDATES / SPAN }, (_, index) => reply(index));
    const last = replies.length - 1;
    const read = { tool: { name: 'read', kind: 'read', input: { path: 'loader.ts' }, result: { text: 'load();' } } };
    // The first and last replies arrive slowly, with 2 seconds of quiet on both sides, so that
    // work for the 98 replies sent without delay stays out of the measured spans.
    const steps = replies.flatMap((say, index) =>
      index === 0 || index === last
        ? [{ wait: 2000 }, { say, delayMs: UPDATE_MS }, { wait: 2000 }, read]
        : [{ say, delayMs: 0 }, read],
    );
    // The script holds about 211,000 characters of replies, more than Linux accepts in one
    // environment variable, so the variable carries the path of a file.
    const script = path.join(dir, 'script.json');
    writeFileSync(
      script,
      JSON.stringify({ prompts: [[{ subagent: 'Count', steps: [{ gate: gate.file }, ...steps] }]] }),
    );

    return withApplication(
      dir,
      async ({ page }) => {
        const worked = await threadTime(page);
        // Resolves when this many characters have arrived, with the number of updates until then.
        await page.evaluate(`(() => {
          let length = 0, updates = 0;
          const waiting = new Map();
          vexel.onMessage((event) => {
            const update = event.notification?.update;
            if (update?.sessionUpdate !== 'agent_message_chunk') return;
            length += update.content.text.length;
            updates += 1;
            for (const [from, resolve] of waiting) if (length >= from && waiting.delete(from)) resolve(updates);
          });
          globalThis.received = (from) => new Promise((resolve) => waiting.set(from, resolve));
        })()`);
        // Divides the thread time between two points of a reply by the number of updates between
        // them. Reply 0 has 1,930 characters, so it waits for characters 1 and 1,929. If these
        // arrive in updates 1 and 200, the divisor is 199.
        const perUpdate = async (index: number) => {
          const from = replies.slice(0, index).join('').length;
          // Both waits are registered at once, because a wait resolves only when a later update
          // arrives. The map is keyed by the character count, so no two waits may use the same
          // one.
          const [first, end] = [from + 1, from + replies[index]!.length - 1].map((at) =>
            page.evaluate<number>(`received(${at})`),
          );
          const begun = await first!;
          const before = await worked();
          const ended = await end!;
          return ((await worked()) - before) / (ended - begun);
        };
        // Not awaited here, since no text arrives before the gate opens.
        const measured = Promise.all([perUpdate(0), perUpdate(last)]);
        await send(page, 'Count.');
        // Opens the subagent while the gate still holds its steps, which keeps the work of opening
        // out of the first span.
        await page.getByRole('button', { name: /^Subagent/ }).click();
        gate.open();
        const [base, value] = await measured;
        return {
          name: "work per update at the end of a subagent's 20,000",
          unit: 'ms',
          value,
          base,
          aim: { ratio: 1.5 },
          note: 'baseline: the first updates',
        };
      },
      { VEXEL_SCRIPT: script },
    );
  });
