import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it } from 'vitest';
import type { Project } from '@/shared/types/project';
import type { SessionMeta } from '@/shared/types/session';
import { ChatModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { INITIAL_SESSION_CONFIG_STORE_STATE, useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useAvailableCommands, usePrewarmCommandDiscovery } from './availableCommands';

const { applyEvent } = useSessionConfigStore.getState();
const named = (name: string) => [{ name, description: '' }];
const emitFolderCommands = (cwd: string) =>
  act(() => applyEvent({ type: 'cwdAvailableCommands', cwd, commands: named(cwd) }));
const emitSessionCommand = (name: string) =>
  act(() => applyEvent({ type: 'sessionAvailableCommands', sessionId: 's', commands: named(name) }));

function offered(options: Parameters<typeof useAvailableCommands>[0], kind = 'local') {
  const entry = { id: 's', cwd: ' /own ', projectId: 'p', environment: { kind } } as SessionMeta;
  useChatStore.setState({ activeSessionId: 's' });
  useSessionDataStore.setState({ sessions: [entry] });
  const { result } = renderHook(() => useAvailableCommands(options), { wrapper: ChatModeSessionProvider });
  return () => {
    const { availableCommands, isLoadingCommands, compactCommandInjected } = result.current;
    if (isLoadingCommands) return 'loading';
    return availableCommands?.map(({ name }) => name).join() + (compactCommandInjected ? ' (added)' : '');
  };
}

beforeEach(() => {
  useSessionConfigStore.setState(INITIAL_SESSION_CONFIG_STORE_STATE);
  useProjectStore.setState({ projects: [{ id: 'p', folderPath: '/project' } as Project] });
});
afterEach(cleanup);

it.each([
  ['local', ['/project', '/own', '/given']],
  ['remote', ['loading', 'loading', 'loading']],
])('offers a %s session the most likely list until its own arrives', (kind, borrowed) => {
  const names = offered({ cwd: '/given' }, kind);
  expect(names()).toBe('loading');
  expect(['/project', '/own', '/given'].map((cwd) => (emitFolderCommands(cwd), names()))).toEqual(borrowed);
  emitSessionCommand('its');
  expect(names()).toBe('its');
});

it('adds "compact" only if the session’s agent can compact but has no such command', () => {
  useSessionConfigStore.setState({ compactSupported: true });
  const [open, toCome] = [offered({}), offered({ sessionId: null, cwd: '/given' })];
  emitFolderCommands('/given');
  expect([open(), toCome()]).toEqual(['loading', '/given']);
  emitSessionCommand('init');
  expect([open(), toCome()]).toEqual(['init,compact (added)', '/given']);
  emitSessionCommand('compact');
  expect(open()).toBe('compact');
});

it('never returns the folder of another project', async () => {
  const answer: Record<string, () => void> = {};
  stubBridge({
    prewarmCommandDiscovery: ({ projectId }: { projectId: string }) =>
      new Promise((resolve) => (answer[projectId] = () => resolve({ cwd: `/${projectId}` }))),
  });
  const { result, rerender } = renderHook((id: string) => usePrewarmCommandDiscovery('code', id), {
    initialProps: 'a',
  });
  await act(async () => answer.a!());
  expect(result.current).toBe('/a');
  rerender('b');
  expect(result.current).toBeNull();
  rerender('c');
  await act(async () => answer.c!());
  await act(async () => answer.b!());
  expect(result.current).toBe('/c');
});
