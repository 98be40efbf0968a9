// Files that an agent made, as the work panel shows them.
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { send, useChats } from './conversation';

const { dir, start } = useChats();
const sample = (name: string) => path.join('test/fixtures/samples', name);

it('shows a document that a Markdown file links to, and follows it through half a file', async () => {
  const inHome = (name: string) => path.join(dir(), 'home', name);
  mkdirSync(inHome('docs'), { recursive: true });
  writeFileSync(inHome('docs/notes.md'), 'See [the report](../report.docx#top).\n\n![Dusk](dusk.png)\n');
  copyFileSync(sample('gradient.png'), inHome('docs/dusk.png'));
  copyFileSync(sample('report.docx'), inHome('report.docx'));
  const { page } = await start({ prompts: [[{ say: 'It is in `docs/notes.md`.' }]] });
  const pane = page.locator('[role=tabpanel]:not([inert])');
  const widthOf = (image: string) =>
    pane.getByAltText(image).evaluate((element: HTMLImageElement) => element.naturalWidth);

  await send(page, 'Where?');
  await page.getByRole('link', { name: 'docs/notes.md' }).click();
  await expect.poll(() => widthOf('Dusk')).toBe(120);
  await pane.getByRole('link', { name: 'the report' }).click();
  await pane.getByText('Last line of the crane text.').waitFor();
  expect(await widthOf('A gradient')).toBe(120);

  writeFileSync(inHome('report.docx'), readFileSync(sample('report.docx')).subarray(0, 4000));
  await pane.getByText("This document can't be previewed here.").waitFor();
  copyFileSync(sample('formula.docx'), inHome('report.docx'));
  await pane.getByText('$a+b=c$').waitFor();
});
