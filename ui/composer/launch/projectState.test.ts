import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type { Project } from '@/shared/types/project';

const newPage = async () => {
  vi.resetModules();
  const { useProjectStore } = await import('@/ui/foundation/stores/projectStore');
  const projects = ['first', 'shop', 'tools'].map((id) => ({ id, folderPath: `/${id}` }) as Project);
  useProjectStore.setState({ projects });
  return {
    ...(await import('./projectState')),
    ...(await import('@/ui/foundation/session/sessionStore')),
    ...(await import('@/ui/foundation/session/testing/testSession')),
  };
};

it('opens the draft that was open before a reload, but no other one', async () => {
  const { newSessionDraft, useCodeSessionStore, useLaunchProject } = await newPage();
  for (const projectId of ['shop', 'tools']) newSessionDraft(useCodeSessionStore, projectId).write('half a pro');
  const { result } = renderHook(() => useLaunchProject('code'));
  const seen: string[] = [];
  for (const projectId of ['shop', 'tools', 'first']) {
    act(() => result.current.pick(projectId));
    const { currentLaunchProjectId } = await newPage();
    seen.push(currentLaunchProjectId('code')!, currentLaunchProjectId('design')!);
  }
  expect(seen).toEqual(['shop', 'first', 'tools', 'first', 'first', 'first']);
});
