import { describe, expect, it } from 'vitest';
import type { FileAttachment } from '@/shared/types/attachment';
import { buildAcpContentBlocks } from './contentBlocks';
import { hydrateMessageAttachments, makeFileFinder } from './messageAttachments';

const text = (value: string) => ({ type: 'text', text: value });
const png = (rest: Partial<FileAttachment>): FileAttachment => ({ path: 'a.png', mimeType: 'image/png', ...rest });

describe('content blocks', () => {
  it.each<[string, string, FileAttachment[], boolean, unknown[]]>([
    ['nothing', '', [], true, [text('')]],
    [
      'only images',
      ' ',
      [png({ data: 'data:image/png;base64,QUJD' }), png({ data: 'data:image/png;base64,' })],
      true,
      [{ type: 'image', mimeType: 'image/png', data: 'QUJD' }],
    ],
    ['images for an agent that does not support them', '', [png({ data: 'QUJD' })], false, [text('')]],
    [
      'text, then files and excerpts, then images',
      'Look',
      [
        png({ data: 'QUJD' }),
        { path: '/src/"a" & b.ts' },
        { path: 'c.ts', startLine: 3, endLine: 4, content: 'if (a < b)' },
      ],
      true,
      [
        text(
          'Look\n<attachment path="/src/&quot;a&quot; &amp; b.ts"/>\n<attachment path="c.ts" lines="3-4">if (a &lt; b)</attachment>',
        ),
        { type: 'image', mimeType: 'image/png', data: 'QUJD' },
      ],
    ],
  ])('%s', (_, message, attachments, supportsImages, blocks) => {
    expect(buildAcpContentBlocks({ text: message, attachments }, supportsImages)).toEqual(blocks);
  });
});

describe('attachments before a send', () => {
  const blobs = new Map([
    ['typed', { base64: 'QUJD', mimeType: 'image/webp' }],
    ['untyped', { base64: 'QUJD', mimeType: 'application/octet-stream' }],
  ]);
  const hydrate = (attachment: FileAttachment) =>
    hydrateMessageAttachments(
      { text: '', attachments: [attachment] },
      async (id) => blobs.get(id),
      makeFileFinder(
        { has: async (id) => blobs.has(id), blobPath: (id) => `/blobs/${id}` },
        { exists: async (path) => path === '/there' },
      ),
    ).then(({ attachments }) => attachments?.[0], String);

  it.each<[string, FileAttachment, unknown]>([
    [
      'an image receives its stored bytes and type',
      png({ blobId: 'typed' }),
      png({ blobId: 'typed', data: 'QUJD', mimeType: 'image/webp' }),
    ],
    [
      'an image keeps its type if none is stored with the bytes',
      png({ blobId: 'untyped' }),
      png({ blobId: 'untyped', data: 'QUJD' }),
    ],
    [
      'an image that contains its bytes does not need the store',
      png({ blobId: 'gone', data: 'RA==' }),
      png({ blobId: 'gone', data: 'RA==' }),
    ],
    ['a missing image', png({ blobId: 'gone' }), 'Error: Attachment not found: a.png'],
    ['a file', { path: '/there' }, { path: '/there' }],
    ['a copied file', { path: '/there', blobId: 'typed' }, { path: '/there', blobId: 'typed' }],
    [
      'a copied file whose original is gone',
      { path: '/gone', blobId: 'typed', startLine: 3 },
      { path: '/blobs/typed', blobId: 'typed' },
    ],
    ['a missing file', { path: '/gone' }, 'Error: Attachment not found: /gone'],
    ['a file whose stored copy is gone', { path: '/there', blobId: 'gone' }, 'Error: Attachment not found: /there'],
  ])('%s', async (_, attachment, expected) => {
    expect(await hydrate(attachment)).toEqual(expected);
  });
});
