// Converts real documents with the real converter, and checks what the preview shows, even after a file has changed.
import { readFileSync } from 'node:fs';
import type * as Converter from '@firecrawl/anydoc-wasm';
import { QueryClientProvider } from '@tanstack/react-query';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { invalidateRepoCache } from '@/ui/components/workspace/invalidateRepoCache';
import { queryClient } from '@/ui/foundation/queryClient';
import { DocumentFilePreview } from './DocumentFilePreview';

/** The page fetches the converter's code, but the test reads it from the disk. */
vi.mock('@firecrawl/anydoc-wasm', async (importOriginal) => {
  const converter = await importOriginal<typeof Converter>();
  const module = readFileSync('node_modules/@firecrawl/anydoc-wasm/anydoc_wasm_bg.wasm');
  return { ...converter, default: async () => converter.initSync({ module }) };
});

const sample = (name: string) => readFileSync(`test/fixtures/samples/${name}`);
const OK = { ok: true };
const fsReadDocument = vi.fn();
const hold = (file: Buffer | null) =>
  fsReadDocument.mockResolvedValue({ ok: true, data: { base64: file && file.toString('base64'), mimeType: null } });
const changed = () => act(async () => invalidateRepoCache(queryClient, '/work'));

const show = (filePath: string) =>
  render(
    <QueryClientProvider client={queryClient}>
      <DocumentFilePreview
        cwd="/work"
        mimeType={null}
        inactive={false}
        wrap
        onOpenExternal={() => {}}
        {...{ filePath }}
      />
    </QueryClientProvider>,
  );

beforeEach(() =>
  vi.stubGlobal('vexel', { fsReadDocument, watchFiles: async () => OK, stopWatchFiles: async () => OK }),
);
afterEach(() => {
  cleanup();
  queryClient.clear();
});

it('shows the same text for every format', async () => {
  const texts = new Set<string>();
  for (const extension of ['docx', 'docm', 'doc', 'odt', 'rtf']) {
    hold(sample(`report.${extension}`));
    const { container, unmount } = show(`report.${extension}`);
    await screen.findByText('Last line of the crane text.');
    expect(screen.getByText('Grüße').tagName).toBe('STRONG');
    expect(container.querySelector('img')?.src).toMatch(/^data:image\/png;base64,/);
    // An `li` would add a number to the document's own label.
    expect(screen.getByText('second').closest('li')).toBeTruthy();
    expect(screen.getByText('measure').textContent).toBe('a) measure');
    expect(screen.getByText('measure').closest('li')).toBeNull();
    texts.add(container.textContent.replace(/\s+/g, ''));
    unmount();
  }
  expect(texts.size).toBe(1);
});

it('shows a whole document even if its picture alone exceeds the length limit for text', async () => {
  hold(sample('large-picture.docx'));
  show('a.docx');
  await screen.findByText('Last line of the crane text.');
  expect(screen.getByRole('img').getAttribute('src')!.length).toBeGreaterThan(1_600_000);
});

it("shows the non-breaking hyphens and the symbols of Word's own fonts", async () => {
  const parts = unzipSync(sample('formula.docx'));
  const symbol = (font: string, code: string) => `<w:sym w:font="${font}" w:char="${code}"/>`;
  const run = `<w:r><w:t>M8</w:t><w:noBreakHyphen/><w:t>12 </w:t>${symbol('Wingdings', 'F0E0')}<w:t> 20 </w:t>${symbol('Symbol', 'F0B0')}<w:t>C </w:t>${symbol('Webdings', 'F021')}</w:r>`;
  const text = strFromU8(parts['word/document.xml']!).replace('</w:p>', `</w:p><w:p>${run}</w:p>`);
  hold(Buffer.from(zipSync({ ...parts, 'word/document.xml': strToU8(text) })));
  show('a.docx');
  await screen.findByText('M8\u201112 → 20 °C \uFFFD');
});

it('scrolls to the place to which a link leads, and shows a link that leads nowhere as text', async () => {
  const places = ['_Toc1', '50% (a) [b]|ç', 'cell'];
  const links = [...places, 'gone'].map(
    (name) => `{\\field{\\*\\fldinst HYPERLINK \\\\l "${name}"}{\\fldrslt to ${name}}}\\par`,
  );
  const [first, second, cell] = places.map((name) => `{\\*\\bkmkstart ${name}}{\\*\\bkmkend ${name}}`);
  const row = (text: string) => `\\trowd\\cellx1000\\intbl ${text}\\cell\\row`;
  const text = `${links.join('')} ${first}one\\par ${second}two\\par ${row('head')} ${row(`${cell}three`)}`;
  hold(Buffer.from(`{\\rtf1\\ansi ${text}}`, 'latin1'));
  show('a.rtf');
  const scrollIntoView = vi.spyOn(Element.prototype, 'scrollIntoView').mockReturnValue();
  for (const name of places) fireEvent.click(await screen.findByRole('link', { name: `to ${name}` }));
  const grid = screen.getByText('three').closest('.markdown-grid');
  expect(scrollIntoView.mock.contexts).toEqual([screen.getByText('one'), screen.getByText('two'), grid]);
  expect(screen.getByText('to gone').closest('a')).toBeNull();
  scrollIntoView.mockRestore();
});

it('keeps the previous text until the new one is ready, and recovers from an incomplete file', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  hold(sample('report.docx'));
  show('a.docx');
  const old = await screen.findByText('Last line of the crane text.');
  let read = (): void => {};
  fsReadDocument.mockReturnValue(new Promise<void>((resolve) => (read = resolve)).then(() => fsReadDocument()));
  await changed();
  expect(old.isConnected).toBe(true);
  hold(sample('report.docx').subarray(0, 4000));
  read();
  await screen.findByText("This document can't be previewed here.");
  hold(sample('formula.docx'));
  await changed();
  await screen.findByText('$a+b=c$');
  hold(null);
  await changed();
  await screen.findByText("This document can't be previewed here.");
  warn.mockRestore();
});
