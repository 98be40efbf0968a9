import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { ProjectOptions } from './ProjectOptions';

afterEach(cleanup);

it('keeps the next dialog open when a renaming ends after its own dialog was closed', async () => {
  let end = (_project: unknown) => {};
  stubBridge({ renameProject: () => new Promise((resolve) => (end = resolve)) });
  render(<ProjectOptions project={{ id: 'shop', label: 'Shop' }} canRename />);
  const field = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Project name' });
  const type = async (name: string) => {
    fireEvent.keyDown(screen.getByRole('button', { name: 'Project options for Shop' }), { key: 'Enter' });
    fireEvent.click(screen.getByRole('menuitem', { name: 'Rename project' }));
    fireEvent.change(await screen.findByRole('textbox'), { target: { value: name } });
  };
  await type('Store');
  await act(async () => void fireEvent.submit(field().form!));
  expect(screen.getByRole('button', { name: 'Rename project' }).getAttribute('aria-disabled')).toBe('true');
  fireEvent.click(screen.getByRole('button', { name: 'Cancel' }));

  await type('Half a na');
  await act(async () => end({ id: 'shop' }));
  expect(field().value).toBe('Half a na');
});
