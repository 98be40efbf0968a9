import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { ComposerControlPill } from './ComposerControlPill';

afterEach(cleanup);

it('keeps the explanation open when the pointer leaves the icon, so that a command in it can be copied', async () => {
  render(
    <ComposerControlPill tooltip="Run: git fetch" tooltipLabel="Why">
      Branch
    </ComposerControlPill>,
  );
  const icon = screen.getByLabelText('Why');
  fireEvent.pointerMove(icon);
  await screen.findByRole('tooltip');
  fireEvent.pointerLeave(icon);
  expect(screen.queryByRole('tooltip')).not.toBeNull();
});
