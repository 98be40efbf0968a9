import { renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import type { Project } from '@/shared/types/project';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useWorktreeCwd } from './useWorktreeCwd';

it.each([
  ["shows the session's own folder", { cwd: '/worktree', isWorktree: true }, '/worktree'],
  ["shows the project's folder until a session without a worktree has its own", { isWorktree: false }, '/shop'],
  ["never shows the user's checkout while the session's worktree is being created", { isWorktree: true }, null],
])('%s', (_what, session, folder) => {
  useProjectStore.setState({ projects: [{ id: 'shop', folderPath: '/shop' } as Project] });
  const { result } = renderHook(() => useWorktreeCwd({ projectId: 'shop', ...session }));
  expect(result.current.cwd).toBe(folder);
});
