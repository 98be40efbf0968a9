// Tests the names and URLs of attachments, and the references to images in a prompt.
import { expect, it } from 'vitest';
import { buildVexelFileUrl } from '@/shared/constants/schemes';
import { type FileAttachment, fileAttachmentSchema } from '@/shared/types/attachment';
import { attachmentDisplayName, makeUniqueAttachmentPath } from './attachments';
import { imageReferenceTag as tag, sameSteerText, stripLeadingImageReferenceTagManifest } from './imageReferences';

const at = (...paths: string[]) => paths.map((path) => ({ path }));

it.each([
  ['notes.txt', ['notes.txt', 'notes (1).txt'], 'notes (2).txt'],
  ['a.b/c', ['a.b/c'], 'a.b/c (1)'],
  ['notes.txt', ['other.txt'], 'notes.txt'],
])('attaches %s next to %j as %s', (candidate, present, expected) =>
  expect(makeUniqueAttachmentPath(candidate, at(...present))).toBe(expected),
);

it.each([
  [{ path: 'src/a/notes.md' }, 'lib/a/notes.md', 'src/a/notes.md'],
  [{ path: 'src\\a\\notes.md' }, 'lib/b/notes.md', 'a/notes.md'],
  [{ path: 'src/a/notes.md' }, 'src/a/other.md', 'notes.md'],
  [{ path: 'x/notes.md', name: 'notes.md', blobId: 'b' }, 'y/notes.md', 'notes.md'],
])('distinguishes %j from %s as %s', (attachment, other, expected) =>
  expect(attachmentDisplayName(attachment, [attachment, ...at(other)])).toBe(expected),
);

it('distinguishes excerpts of the same file by their lines, or by a number if the file has changed in between', () => {
  const path = 'src/a/notes.md';
  const namesOf = (...shown: FileAttachment[]) =>
    shown.map((attachment) => attachmentDisplayName(attachment, [...shown, ...at('b/notes.md')]));
  const line = { path, startLine: 8, endLine: 8 };
  expect(namesOf({ path, startLine: 3, endLine: 5 }, line, { path })).toEqual([
    'a/notes.md:3-5',
    'a/notes.md:8',
    'a/notes.md',
  ]);
  expect(namesOf({ ...line, content: 'before' }, { ...line, content: 'after' })).toEqual([
    'a/notes.md:8 (1)',
    'a/notes.md:8 (2)',
  ]);
});

it('accepts inline text only below the limit', () => {
  const isTaken = (length: number) =>
    fileAttachmentSchema.safeParse({ path: 'a', content: 'x'.repeat(length) }).success;
  expect([isTaken(63_999), isTaken(64_000)]).toEqual([true, false]);
});

it('encodes each segment of a file’s URL separately', () =>
  expect(buildVexelFileUrl('s 1', 'docs/my page#2.md')).toBe('vexel-file://local/s%201/docs/my%20page%232.md'));

it.each([
  [`${tag(2)} ${tag(2)}\n${tag(1)}  See ${tag(1)}`, `See ${tag(1)}`],
  [`${tag(3)} ${tag(1)} ${tag(2)} See`, undefined],
  [`See ${tag(1)} ${tag(2)}`, undefined],
  [`${tag(1)} See`, undefined],
])('hides the tags of two images only if %j starts with both', (text, stripped) =>
  expect(stripLeadingImageReferenceTagManifest(text, 2)).toBe(stripped ?? text),
);

it('recognises a text with an image tag when the agent repeats it', () =>
  expect(['See Image #1', 'See Image #2'].map((echo) => sameSteerText(`See ${tag(1)}`, echo))).toEqual([true, false]));
