import { render } from '@testing-library/react';
import { expect, it } from 'vitest';
import { LongText } from './LongText';

it('lays out the last two pieces of a long text at once, because the height of the others is only estimated', () => {
  const { container } = render(<LongText>{'a line\n'.repeat(5000)}</LongText>);
  const skipped = [...container.children].map((piece) => (piece as HTMLElement).style.contentVisibility === 'auto');
  expect(skipped.length).toBeGreaterThan(3);
  expect(skipped.slice(-3)).toEqual([true, false, false]);
});
