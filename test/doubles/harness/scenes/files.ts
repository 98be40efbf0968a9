// Scenes with real files: those in the demo's home folder, and those of its project, which the agent changes.
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Diff } from '../steps';
import type { Turn } from '../turn';
import type { Scenes } from './scene';
import { SITE_FILES } from './site';

/** Changes or creates a file, and shows the change. */
const edit = (turn: Turn, file: string, change: (text: string) => string) =>
  turn.tool(
    {
      name: 'edit',
      kind: 'edit',
      title: `Edit ${file}`,
      input: { path: file },
      locations: [{ path: file }],
      ask: true,
    },
    async () => {
      const target = path.join(turn.session.cwd, file);
      const oldText = await readFile(target, 'utf8').catch(() => null);
      const diff: Diff = { path: file, oldText, newText: change(oldText ?? '') };
      await mkdir(path.dirname(target), { recursive: true });
      await writeFile(target, diff.newText);
      return { text: `Edited ${file}`, diffs: [diff] };
    },
  );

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
      await turn.say('The harbour can be booked now: open `site/index.html`.');
    },
  },
  'change files': {
    about: "Edits, adds, renames and deletes files of the demo's project, for real",
    play: async (turn) => {
      const inFolder = (file: string) => path.join(turn.session.cwd, file);
      await turn.say('I give gift cards a place of their own.\n\n');
      await edit(turn, 'src/cart.ts', (text) =>
        text.replace('return sum;', 'return Math.max(0, sum - giftCardValue(cart));'),
      );
      await edit(turn, 'src/giftCards.ts', () => 'export const giftCardValue = ({ giftCard = 0 }) => giftCard;\n');
      const input = { path: 'src/money.ts', target: 'src/currency.ts' };
      await turn.tool({ name: 'move', kind: 'move', title: 'Move src/money.ts', input, ask: true }, async () => {
        await rename(inFolder(input.path), inFolder(input.target));
        return { text: `Moved to ${input.target}` };
      });
      const legacy = 'src/legacy/receipt.ts';
      await turn.tool(
        { name: 'delete', kind: 'delete', title: `Delete ${legacy}`, input: { path: legacy }, ask: true },
        async () => {
          await rm(inFolder(legacy));
          return { text: `Deleted ${legacy}` };
        },
      );
      await turn.say('`src/cart.ts:8` now takes the card off the sum. The old receipt had no readers left.');
    },
  },
};
