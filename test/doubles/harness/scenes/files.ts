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

/** Changes or creates a file, and shows the change. */
const edit = (turn: Turn, file: string, newText: (oldText: string) => string) =>
  change(
    turn,
    { name: 'edit', kind: 'edit', title: `Edit ${file}`, input: { path: file }, locations: [{ path: file }] },
    async () => {
      const target = path.join(turn.session.cwd, file);
      const oldText = await readFile(target, 'utf8').catch(() => null);
      const diff: Diff = { path: file, oldText, newText: newText(oldText ?? '') };
      await mkdir(path.dirname(target), { recursive: true });
      await writeFile(target, diff.newText);
      return { text: `Edited ${file}`, diffs: [diff] };
    },
  );

const MONEY = 'src/money.ts';

/** True in the demo's project until `change files` has changed it. */
export const canChangeFiles = (cwd: string): boolean => existsSync(path.join(cwd, MONEY));

const takeGiftCardOff = (cart: string) =>
  cart
    .replace("from './money';", "from './currency';\nimport { giftCardValue } from './giftCards';")
    .replace('}[];\n', '}[];\n  giftCard?: number;\n')
    .replace('return sum;', 'return Math.max(0, sum - giftCardValue(cart));');

export const files: Scenes = {
  'show files': {
    about: "Names files of the demo's home to open: a report, a workbook, a deck and others",
    play: (turn) =>
      turn.say(`The harbour is looked after:

- [the report](harbour/report.docx), also as [PDF](harbour/report.pdf), with [a summary](harbour/summary.md)
- [the sales](harbour/sales.xlsx) and [every berth](harbour/berths.csv)
- [the deck](harbour/deck.pptx) for Monday

The same report is in \`harbour/report.odt\`, \`harbour/report.rtf\`, \`harbour/report.doc\` and \`harbour/report.docm\`, and the tables of the port authority in \`harbour/long.pdf\`. \`harbour/locked.pdf\` wants a password.`),
  },
  'write site': {
    about: 'Writes a small site with a form, for real, and names its page',
    play: async (turn) => {
      for (const [name, text] of Object.entries(SITE_FILES)) await edit(turn, `site/${name}`, () => text);
      await turn.say('The harbour now takes bookings: [open the page](site/index.html).');
    },
  },
  'change files': {
    about: "Edits, adds, renames and deletes files of the demo's project, for real",
    play: async (turn) => {
      const inFolder = (file: string) => path.join(turn.session.cwd, file);
      await turn.say('I’ll give gift cards a file of their own.\n\n');
      await edit(turn, 'src/cart.ts', takeGiftCardOff);
      await edit(turn, 'src/giftCards.ts', () => 'export const giftCardValue = ({ giftCard = 0 }) => giftCard;\n');
      const input = { path: MONEY, target: 'src/currency.ts' };
      await change(turn, { name: 'move', kind: 'move', title: `Move ${MONEY}`, input }, async () => {
        await rename(inFolder(input.path), inFolder(input.target));
        return { text: `Moved to ${input.target}` };
      });
      const legacy = 'src/legacy/receipt.ts';
      await change(
        turn,
        { name: 'delete', kind: 'delete', title: `Delete ${legacy}`, input: { path: legacy } },
        async () => {
          await rm(inFolder(legacy));
          return { text: `Deleted ${legacy}` };
        },
      );
      await turn.say(
        '`src/cart.ts:12` now takes the gift card off the sum. I also deleted the old receipt, because nothing used it.',
      );
    },
  },
};
