import { expect, it } from 'vitest';
import { canPreviewFile, getAvailableRenderers, isTsv } from './fileKinds';

const DOCX = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';
const PPTX = 'application/vnd.openxmlformats-officedocument.presentationml.presentation';

it.each([
  ['source code', 'src/main.rs', 'text/rust', 'code', true],
  ['a script', 'run', 'application/x-sh', 'code', true],
  ['a file not read yet', 'src/main.ts', null, 'code', false],
  ['an archive', 'a.zip', 'application/zip', 'code', false],
  ['an SVG image, which is text too', 'logo.SVG', 'image/svg+xml', 'image code', true],
  ['a photo', 'photo.jpeg', 'image/jpeg', 'image', true],
  ['a photo without its extension', 'photo', 'image/heic', 'image', true],
  ['a table in text', 'a.csv', 'text/csv', 'table code', true],
  ['a document under another name', 'letter.bin', DOCX, 'document', true],
  ['a PDF that contains plain text', 'a.pdf', 'text/plain', 'pdf', true],
  ['a deck', 'a.pptx', PPTX, 'slides', true],
  ['a deck that no preview supports', 'a.key', 'application/vnd.apple.keynote', 'slides', false],
  ['a key that is not a deck', 'server.key', 'text/plain', 'code', true],
  ['a sheet', 'a.xlsx', null, 'table', false],
  ['an old sheet', 'a.xls', 'application/vnd.ms-excel', 'table', false],
  ['a folder with a dot', 'a.png/README', 'text/plain', 'code', true],
])('recognises %s', (_what, path, mimeType, renderers, canPreview) => {
  expect([getAvailableRenderers(path, mimeType).join(' '), canPreviewFile(path, mimeType)]).toEqual([
    renderers,
    canPreview,
  ]);
});

it('relies on the name of a table only until the file has been read', () => {
  expect([isTsv('a.tsv', null), isTsv('a.tsv', 'text/plain')]).toEqual([true, false]);
});
