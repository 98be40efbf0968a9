import { expect, it, vi } from 'vitest';

const newPage = async () => {
  vi.resetModules();
  return {
    ...(await import('./launch/projectState')),
    ...(await import('@/ui/foundation/session/sessionStore')),
    ...(await import('@/ui/foundation/session/testing/testSession')),
  };
};

it('begins in a new page with the project that a text waits for', async () => {
  const { newSessionDraft, useCodeSessionStore } = await newPage();
  newSessionDraft(useCodeSessionStore, 'shop').write('half a pro');
  newSessionDraft(useCodeSessionStore, 'tools').write('');
  const { currentLaunchProjectId } = await newPage();
  const { useProjectStore } = await import('@/ui/foundation/stores/projectStore');
  const project = { name: '', folderPath: '/work', repository: '', createdAt: 0, updatedAt: 0 };
  useProjectStore.setState({ projects: ['first', 'shop', 'tools'].map((id) => ({ ...project, id })) });
  expect([currentLaunchProjectId('code'), currentLaunchProjectId('design')]).toEqual(['shop', 'first']);
});
