// Scenes with real files: those in the demo's home folder, and those of its project, which the agent changes.
import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Diff, ToolResult, ToolUse } from '../steps';
import { type Turn, TurnEnd } from '../turn';
import type { Scenes } from './scene';
import { SITE_FILES } from './site';

/** Asks, and makes the change. If the user refuses or it fails, the turn ends. */
async function change(turn: Turn, use: ToolUse, work: () => Promise<ToolResult>): Promise<void> {
  const { failed } = await turn.tool({ ...use, ask: true }, work);
  if (!failed) return;
  await turn.say('I’ll stop here and change nothing else.');
  throw new TurnEnd('end_turn');
}

/** Changes or creates a file, and shows the change. Does nothing if an earlier turn has already made it. */
async function edit(turn: Turn, file: string, newText: (oldText: string) => string): Promise<void> {
  const target = path.join(turn.session.cwd, file);
  const readText = () => readFile(target, 'utf8').catch(() => null);
  const current = await readText();
  if (current !== null && newText(current) === current) return;
  await change(
    turn,
    { name: 'edit', kind: 'edit', title: `Edit ${file}`, input: { path: file }, locations: [{ path: file }] },
    async () => {
      // The user may have edited the file while the agent was asking.
      const oldText = await readText();
      const diff: Diff = { path: file, oldText, newText: newText(oldText ?? '') };
      await mkdir(path.dirname(target), { recursive: true });
      await writeFile(target, diff.newText);
      return { text: `Edited ${file}`, diffs: [diff] };
    },
  );
}

const OLD_RECEIPT = 'src/legacy/receipt.ts';

/** True in the demo's project until `change files` has made its last change. */
export const canChangeFiles = (cwd: string): boolean => existsSync(path.join(cwd, OLD_RECEIPT));

/** Changes nothing the second time. */
const takeGiftCardOff = (cart: string) =>
  cart
    .replace("'./money';\n\n", "'./money';\nimport { giftCardValue } from './giftCards';\n\n")
    .replace('}[];\n}', '}[];\n  giftCard?: number;\n}')
    .replace('return sum;', 'return Math.max(0, sum - giftCardValue(cart));');

export const files: Scenes = {
  'show files': {
    about: 'Lists files that you can open, such as a report, a workbook and a presentation',
    play: (turn) =>
      turn.say(`Here are the harbour’s files:

- [the report](harbour/report.docx), also as [PDF](harbour/report.pdf), with [a summary](harbour/summary.md)
- [the sales](harbour/sales.xlsx) and [every berth](harbour/berths.csv)
- [the deck](harbour/deck.pptx) for Monday

The same report is in \`harbour/report.odt\`, \`harbour/report.rtf\`, \`harbour/report.doc\` and \`harbour/report.docm\`, and the tables of the port authority in \`harbour/long.pdf\`. \`harbour/locked.pdf\` needs a password.`),
  },
  'write site': {
    about: 'Creates a small website with a form that you can open',
    play: async (turn) => {
      for (const [name, text] of Object.entries(SITE_FILES)) await edit(turn, `site/${name}`, () => text);
      await turn.say('The booking page is ready: [open it](site/index.html).');
    },
  },
  'change files': {
    about: "Adds, edits, renames and deletes real files in the demo's project",
    // The code compiles after each change, because the user may refuse the next one.
    play: async (turn) => {
      const inFolder = (file: string) => path.join(turn.session.cwd, file);
      await turn.say('I’ll make one change at a time.\n\n');
      await edit(turn, 'src/giftCards.ts', () => 'export const giftCardValue = ({ giftCard = 0 }) => giftCard;\n');
      await edit(turn, 'src/cart.ts', takeGiftCardOff);
      const input = { path: 'docs/vouchers.md', target: 'docs/gift-cards.md' };
      if (existsSync(inFolder(input.path)))
        await change(turn, { name: 'move', kind: 'move', title: `Move ${input.path}`, input }, async () => {
          await rename(inFolder(input.path), inFolder(input.target));
          return { text: `Moved to ${input.target}` };
        });
      if (canChangeFiles(turn.session.cwd))
        await change(
          turn,
          { name: 'delete', kind: 'delete', title: `Delete ${OLD_RECEIPT}`, input: { path: OLD_RECEIPT } },
          async () => {
            await rm(inFolder(OLD_RECEIPT));
            return { text: `Deleted ${OLD_RECEIPT}` };
          },
        );
      await turn.say(
        '`src/cart.ts:12` now takes the gift card off the sum. I also deleted the old receipt, because nothing used it.',
      );
    },
  },
};
