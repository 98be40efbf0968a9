import { expect, it } from 'vitest';
import { imageReferenceTag as tag, imageReferenceWireText } from './imageReferences';

it('keeps a digit after a tag separate from the image number', () => {
  expect(imageReferenceWireText(`${tag(1)}2 times ${tag(12)}, ${tag(3)}`)).toBe('Image #1 2 times Image #12, Image #3');
});
