import { cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import type { Project } from '@/shared/types/project';
import type { SessionEnvironment, SessionMeta } from '@/shared/types/session';
import { CodeModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { useCodeSessionStore as store } from '@/ui/foundation/session/sessionStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useMentionPaths } from './useMentionPaths';

afterEach(cleanup);

it.each<[SessionEnvironment, object]>([
  [{ kind: 'local' }, { fileSearchCwd: '/worktree' }],
  [
    { kind: 'remote', workspaceId: 'harbour' },
    { fileSearchCwd: '/mono/shop', filePrefix: 'shop/' },
  ],
])('names files by the paths that an agent in this environment uses: %j', async (environment, paths) => {
  stubBridge({ gitRepoInfo: () => ({ isRepo: true, branch: 'main', prefix: 'shop/' }) });
  useProjectStore.setState({ projects: [{ id: 'shop', name: 'Shop', folderPath: '/mono/shop' } as Project] });
  const session = { id: 's', projectId: 'shop', cwd: '/worktree', environment };
  store.setState({ activeSessionId: 's' });
  useSessionDataStore.setState({ sessions: [session as SessionMeta] });
  const { result } = renderHook(useMentionPaths, { wrapper: CodeModeSessionProvider });
  await expect.poll(() => result.current).toEqual(paths);
});
