import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { CreateProjectModal } from './CreateProjectModal';

const callbacks: unknown[] = [];
const element = (open: boolean) => (
  <CreateProjectModal
    open={open}
    onOpenChange={(next) => callbacks.push(next)}
    onCreated={(id) => callbacks.push(`created ${id}`)}
  />
);
beforeEach(() => {
  callbacks.length = 0;
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(cleanup);

const nameField = () => screen.getByRole<HTMLInputElement>('textbox', { name: 'Project name' });
const folder = () => screen.getByRole('button', { name: /^Folder/ });
const submit = () => act(async () => void fireEvent.submit(nameField().form!));

it('uses the repository of the last chosen folder, and keeps it if a later choice is cancelled', async () => {
  const picked = ['/work/old', '/work/new', null];
  const remotes: Record<string, (remote: string) => void> = {};
  const calls = stubBridge({
    pickDirectory: () => picked.shift(),
    gitRemote: (cwd: string) => new Promise((resolve) => (remotes[cwd] = resolve)),
    createProject: () => ({ id: 'app' }),
  });
  render(element(true));
  const choose = () => act(async () => void fireEvent.click(folder()));
  await choose();
  await choose();
  await act(async () => remotes['/work/new']!('team/new'));
  await act(async () => remotes['/work/old']!('team/old'));
  await choose();
  expect(folder().textContent).toBe('/work/new');
  expect(screen.getByText('Git repository detected').parentElement!.textContent).toContain('team/new');

  fireEvent.change(nameField(), { target: { value: ' App ' } });
  await submit();
  expect(calls.at(-1)).toEqual(['createProject', { name: 'App', repository: 'team/new', folderPath: '/work/new' }]);
  expect(callbacks).toEqual(['created app', false]);
});

it('says why a project could not be created and keeps its name, but is empty when it opens again', async () => {
  const calls = stubBridge({ createProject: () => Promise.reject(new Error('The disk is full.')) });
  const { rerender } = render(element(true));
  await submit();
  expect(calls).toEqual([]);
  fireEvent.change(nameField(), { target: { value: 'App' } });
  await submit();
  expect(screen.getByRole('alert').textContent).toContain('The disk is full.');
  expect([nameField().value, callbacks]).toEqual(['App', []]);
  rerender(element(false));
  rerender(element(true));
  expect([nameField().value, screen.queryByRole('alert')]).toEqual(['', null]);
});

it('selects nothing if the dialog is closed while the project is being created', async () => {
  let create = (_project: unknown) => {};
  stubBridge({ createProject: () => new Promise((resolve) => (create = resolve)) });
  const { rerender } = render(element(true));
  fireEvent.change(nameField(), { target: { value: 'App' } });
  await submit();
  expect(screen.getByRole('button', { name: 'Creating…' }).getAttribute('aria-disabled')).toBe('true');
  rerender(element(false));
  await act(async () => create({ id: 'app' }));
  expect(callbacks).toEqual([]);
});
