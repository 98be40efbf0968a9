import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { RemoteWorkspaceSummary } from '@/shared/types/remoteWorkspaces';
import { queryClient } from '@/ui/foundation/queryClient';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import type { SectionPanelProps } from './layout';
import { RemoteWorkspacesSectionPanel } from './RemoteWorkspacesSection';

const WORKSPACES: RemoteWorkspaceSummary[] = [
  { id: 'a', name: 'Harbour', status: 'ACTIVE' },
  { id: 's', name: 'Lighthouse', status: 'SUSPENDED' },
  { id: 'f', name: 'Dry dock', status: 'FAILED' },
];

let list: () => unknown;
const chosen = vi.fn();
beforeEach(() => {
  chosen.mockClear();
  list = () => WORKSPACES;
  stubBridge({ listRemoteWorkspaces: () => list() });
});
afterEach(() => {
  cleanup();
  queryClient.clear();
});

function Panel({ bound }: { bound: string | null }) {
  const [remoteWorkspace, setRemoteWorkspace] = useState(bound === null ? null : { workspaceId: bound });
  const set = (next: typeof remoteWorkspace) => (chosen(next), setRemoteWorkspace(next));
  const form = { remoteWorkspace, setRemoteWorkspace: set, ready: true, saving: false };
  return <RemoteWorkspacesSectionPanel form={form as unknown as SectionPanelProps['form']} />;
}
const field = () => screen.getByRole('button', { name: 'Remote workspace' });
const openMenu = () => act(async () => void fireEvent.keyDown(field(), { key: 'Enter' }));
const rows = () =>
  screen.getAllByRole('menuitem').map((row) => `${row.getAttribute('aria-disabled') ? '-' : '+'} ${row.textContent}`);
const choose = (name: string) => act(async () => screen.getByRole('menuitem', { name }).click());

it('offers the workspaces that can run sessions, says why others can’t, and names a chosen one that no longer exists', async () => {
  render(<Panel bound="gone" />);
  await waitFor(() => expect(field().textContent).toBe('Unavailable workspace (gone)'));
  await openMenu();
  expect(rows()).toEqual([
    '+ No remote workspace',
    '+ Harbour',
    "+ LighthouseSuspended — sessions can't start until it's reactivated.",
    '- Dry dockProvisioning failed — pick another workspace.',
    '- Unavailable workspace (gone)',
  ]);
  await choose('Harbour');
  expect(field().textContent).toBe('Harbour');
  expect(chosen).toHaveBeenLastCalledWith({ workspaceId: 'a' });
});

it('says why there is no list, still lets the user clear the choice, and can try again', async () => {
  list = () => {
    throw new Error('Log in first.');
  };
  render(<Panel bound="a" />);
  expect((await screen.findByRole('alert')).textContent).toContain('Log in first.');
  expect(field().textContent).toBe('a');
  await openMenu();
  expect(rows()).toEqual(['+ No remote workspace']);
  await choose('No remote workspace');
  expect(chosen).toHaveBeenLastCalledWith(null);
  list = () => [];
  await act(async () => screen.getByRole('button', { name: 'Retry' }).click());
  await screen.findByText(/Create a workspace in Vexel Console/);
  expect(screen.queryByRole('alert')).toBeNull();
});
