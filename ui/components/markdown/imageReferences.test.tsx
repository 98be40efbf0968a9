import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { stripLeadingImageReferenceManifest } from './imageTokens';
import { Markdown } from './Markdown';

afterEach(cleanup);

/** Returns the visible text, with an available image as <label> and a missing one as {label}. */
function rendered(text: string, imageCount: number | undefined): string {
  const images = Array.from({ length: imageCount ?? 0 }, (_, n) => ({
    path: `${n}.png`,
    mimeType: 'image/png',
    blobId: 'b',
  }));
  const { container } = render(
    <Markdown typed imageReferences={imageCount === undefined ? undefined : images}>
      {text}
    </Markdown>,
  );
  for (const pill of container.querySelectorAll('[aria-label^="Image "]')) {
    pill.replaceWith(pill.tagName === 'BUTTON' ? `<${pill.textContent}>` : `{${pill.textContent}}`);
  }
  return container.textContent.trim();
}

it.each([
  ['a ⟦Image 2⟧, **⟦Image 3⟧** Image #1', 2, 'a <Image #2>, **{Image #3}** <Image #1>'],
  ['Image #1, [Image #2] and “image #3”', 2, '<Image #1>, <Image #2> and “{image #3}”'],
  ['see Image #1 or [Image #1] or ⟦Image 1⟧', 0, 'see Image #1 or {Image #1} or {Image #1}'],
  ['Image #0 Image #12abc myimage #1', 2, 'Image #0 Image #12abc myimage #1'],
  ['`Image #1 ⟦Image 1⟧`\n```\nImage #1\n```', 1, '`Image #1 ⟦Image 1⟧`Image #1'],
  ['- <b title="⟦Image 1⟧">', 1, '- <b title="<Image #1>">'],
  ['[Image #1] ⟦Image 1⟧', undefined, '[Image #1] ⟦Image 1⟧'],
])('renders %j with %s images', (text, imageCount, expected) => expect(rendered(text, imageCount)).toBe(expected));

it.each([
  ['[Image #1][Image #2]\nHello', 2, 'Hello'],
  ['Image #2 image \\#1 Image #1 Hello', 2, 'Image #1 Hello'],
  ['[Image #1] [Image #3] Hello', 2, undefined],
  ['Hello [Image #1] [Image #2]', 2, undefined],
  ['Image #1 Hello', 0, undefined],
])('removes a leading list of all images from %j', (text, imageCount, stripped) =>
  expect(stripLeadingImageReferenceManifest(text, imageCount)).toBe(stripped ?? text),
);
