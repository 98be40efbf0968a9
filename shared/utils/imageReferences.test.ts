import { expect, it } from 'vitest';
import { imageReferenceTag as tag, imageReferenceWireText } from './imageReferences';

it('does not let a digit behind a tag name another image', () => {
  expect(imageReferenceWireText(`${tag(1)}2 times ${tag(12)}, ${tag(3)}`)).toBe('Image #1 2 times Image #12, Image #3');
});
