import { expect, it } from 'vitest';
import { serializeDocumentModel } from './documentMarkdown';
import type { DocBlock, DocInline, DocModel, DocStyle } from './documentModel';
import { itemLabel } from './itemLabel';

const run = (text: string, style?: DocStyle): DocInline => ({ kind: 'text', text, style });
const paragraph = (...content: (DocInline | string)[]): DocBlock => ({
  kind: 'paragraph',
  content: content.map((inline) => (typeof inline === 'string' ? run(inline) : inline)),
});
const list = (marker: string, ...items: { blocks: DocBlock[]; markerLabel?: string }[]): DocBlock => ({
  kind: 'list',
  list: { marker, items },
});
const cell = (...blocks: DocBlock[]) => ({ kind: 'origin', cell: { blocks } });
const table = (...grid: { kind: string }[][]): DocBlock => ({ kind: 'table', table: { grid } });
const link = (kind: string, value: string): DocInline => ({
  kind: 'link',
  content: [run('x')],
  target: { kind, value },
});
const anchor = (name: string): DocInline => ({ kind: 'anchor', anchor: name });
const image = (source: DocInline['source'], alt?: string): DocInline => ({ kind: 'image', alt, source });

const write = (blocks: DocBlock[], rest: Partial<DocModel> = {}): string =>
  serializeDocumentModel({ notes: [], assets: [], ...rest, blocks }).trimEnd();

const BOLD = { bold: true };

it.each<[string, DocBlock, string]>([
  ['no level', { kind: 'heading', content: [run('x')] }, '# x'],
  ['a level that is too low', { kind: 'heading', level: 0, content: [run('x')] }, '# x'],
  ['a level that is too high', { kind: 'heading', level: 9, content: [run('x')] }, '###### x'],
  ['literal marks', paragraph('*a* <b>'), '\\*a\\* \\<b>'],
  ['all styles', paragraph(run('x', { bold: true, italic: true, strike: true })), '~~**_x_**~~'],
  ['code, which has no other style', paragraph(run('x', { bold: true, code: true })), '`x`'],
  ['a word of many runs', paragraph(run('Gr', BOLD), run('ü', BOLD), run('ße', BOLD), '.'), '**Grüße**.'],
  ['runs with a style in common', paragraph(run('a ', BOLD), run('b', { ...BOLD, italic: true })), '**a _b_**'],
  ['a single letter in italics', paragraph(run('R', { italic: true }), '2'), '_&#x52;_&#x32;'],
  ['runs around an invisible element', paragraph(run('a', BOLD), anchor('x'), run('b', BOLD)), '**ab**'],
  ['runs of code', paragraph(run('a', { code: true }), run('b', { code: true })), '`ab`'],
  ['an empty run', paragraph('a', run('', BOLD), 'b'), 'ab'],
  ['a link into the document', paragraph(link('anchor', 'intro'), anchor('intro')), '[](#intro)[x](#intro)'],
  ['a link to a heading', { kind: 'heading', anchor: 'x', content: [link('anchor', 'x')] }, '# [](#x)[x](#x)'],
  ['a link to a place that is missing', paragraph(link('anchor', 'intro'), anchor('outro')), 'x'],
  ['a link to a file', paragraph(link('relative', 'docs/a.md')), '[x](./docs/a.md)'],
  ['a link to the web', paragraph(link('external', 'HTTPS://a.b')), '[x](HTTPS://a.b)'],
  ['a link to any other scheme', paragraph(link('external', 'file:///etc/hosts')), 'x'],
  ['an image from the web', paragraph(image({ kind: 'external', url: 'https://a.b/c' }, 'x')), '![x](https://a.b/c)'],
  ['an image that is missing', paragraph(image({ kind: 'asset', assetId: 7 }, 'x')), 'x'],
  ['an image with another scheme', paragraph(image({ kind: 'external', url: 'file:///c' })), ''],
  ['a formula', paragraph({ kind: 'math', text: 'a+b' }), '$a+b$'],
  ['a formula on its own line', { kind: 'math', text: 'a+b' }, '$a+b$'],
  ['line breaks', paragraph('a', { kind: 'lineBreak' }, 'b', { kind: 'lineBreak' }), 'a\\\nb'],
  ['boxes', paragraph({ kind: 'checkbox', checked: true }, { kind: 'checkbox' }), '\\[x]\\[ ]'],
  ['a label', list('lowerAlpha', { blocks: [paragraph('x')], markerLabel: 'a)' }), '1. [a)](#:label) x'],
  [
    'a label before a table',
    list('decimal', { blocks: [table([cell(paragraph('x'))])], markerLabel: 'a)' }),
    '1. [a)](#:label)\n   | x |\n   | - |',
  ],
  [
    'a chapter heading that is a list item',
    list('decimal', { blocks: [{ kind: 'heading', content: [run('x')] }], markerLabel: '1' }),
    '1. # [1](#:label) x',
  ],
  [
    'a list that goes on with an indented item',
    list('bullet', { blocks: [list('decimal', { blocks: [paragraph('x')] })] }),
    '* [](#:label)\n  1. x',
  ],
  [
    'a number without text above another list',
    list('decimal', { blocks: [list('decimal', { blocks: [paragraph('x')], markerLabel: 'a)' })] }),
    '1. 1. [a)](#:label) x',
  ],
  ['an empty item', list('bullet', { blocks: [] }, { blocks: [paragraph('x')] }), '*\n* x'],
  [
    'cells that are joined, covered or contain a list',
    table(
      [cell(paragraph('a'), paragraph('b')), { kind: 'covered' }],
      [
        cell(list('bullet', { blocks: [paragraph('c')] }, { blocks: [paragraph('d')] })),
        cell({ kind: 'heading', content: [run('|')] }),
      ],
    ),
    '| a b | |\n| - | - |\n| • c • d | \\| |',
  ],
  [
    'a numbered list in a cell',
    table([cell(paragraph('a'), list('decimal', { blocks: [paragraph('b')] }, { blocks: [paragraph('c')] }))]),
    '| a 1. b 2. c |\n| - |',
  ],
  [
    'a table in a cell after its own table',
    table([cell(paragraph('a'), table([cell(paragraph('b'))]))]),
    '| a |\n| - |\n\n| b |\n| - |',
  ],
  ['an unknown kind of block', { kind: 'hologram' }, ''],
])('writes %s', (_, block, expected) => expect(write([block])).toBe(expected));

it.each([
  ['lowerAlpha', 26, ['z.', 'aa.', 'bb.']],
  ['upperRoman', 48, ['XLVIII.', 'XLIX.', 'L.']],
  ['lowerRoman', 399, ['cccxcix.', '400.', '401.']],
  ['decimal', 3, [undefined, undefined, undefined]],
])('labels the items of a list whose numbering is %s', (marker, start, labels) => {
  const items = labels.map(() => ({ blocks: [] }));
  expect(items.map((_, index) => itemLabel({ marker, start, items }, index))).toEqual(labels);
});

it('writes all notes after the text, and pictures with their data', () => {
  const noteRef = (noteId?: string): DocInline => ({ kind: 'noteRef', noteId });
  const markdown = write(
    [paragraph('a', noteRef('n1'), noteRef()), paragraph(image({ kind: 'asset', assetId: '5' }))],
    {
      notes: [
        { id: 'n1', blocks: [paragraph('one')] },
        { id: 'n2', blocks: [paragraph('two')] },
      ],
      assets: [{ id: '5', mediaType: 'image/png', data: Uint8Array.of(1, 2, 3) }],
    },
  );
  expect(markdown).toBe('a[^n1]\n\n![](data:image/png;base64,AQID)\n\n[^n1]: one\n\n[^n2]: two');
});
