/*
 * Checks the choice between this machine and a remote workspace with a table. A row gives a
 * session, the kind of its tab, if it has one, and either the expected target or, as a string, a
 * part of the expected error. The dependencies are stubs, so no terminal is opened.
 */
import { expect, it } from 'vitest';
import type { Session } from '@/shared/types/session';
import { uiStateSchema } from '@/shared/types/uiState';
import { terminalPtyKey } from '@/shared/utils/ptyKeys';
import { resolveTerminalTarget } from './terminalTarget';

const local = { environment: { kind: 'local' }, cwd: '/here' };
const remote = { environment: { kind: 'remote', workspaceId: 'w' }, cwd: '/there' };
/**
 * This folder comes from the localCwd stub. A result of /here would mean that the session's own
 * cwd was used instead.
 */
const here = { kind: 'local', cwd: '/project' };

it.each([
  ['a local session', local, undefined, here],
  ['a remote session', remote, undefined, { kind: 'remote', workspaceId: 'w', cwd: '/there' }],
  ["a remote session's local tab", remote, 'terminal', here],
  ["a local session's remote tab", local, 'remote-terminal', 'the session runs locally'],
  ['a remote session without a folder yet', { ...remote, cwd: ' ' }, 'remote-terminal', 'has not been provisioned'],
  ['a session that no longer exists', null, undefined, 'its record was not found'],
])('finds where the terminal of %s runs', async (_name, session, kind, expected) => {
  // Without a kind there is no tab to find, so the session's environment decides.
  const tabs = { s: { instances: kind ? [{ id: 't', kind }] : [], activeTabId: 't' } };
  const target = resolveTerminalTarget(
    {
      getSession: async () => session as Session | null,
      getUiState: () => uiStateSchema.parse({ chatWorkPanelTabs: tabs }),
      localCwd: async () => '/project',
    },
    's',
    terminalPtyKey('s', 't'),
  );
  await (typeof expected === 'string'
    ? expect(target).rejects.toThrow(expected)
    : expect(target).resolves.toEqual(expected));
});
