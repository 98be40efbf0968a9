import { expect, it, vi } from 'vitest';
import { storeComposeDrafts } from '@/ui/foundation/session/drafts';

it('begins in a new page with the project that a text waits for', async () => {
  storeComposeDrafts('code', { shop: 'half a pro', tools: '' });
  vi.resetModules();
  const { currentLaunchProjectId } = await import('./launch/projectState');
  const { useProjectStore } = await import('@/ui/foundation/stores/projectStore');
  const project = { name: '', folderPath: '/work', repository: '', createdAt: 0, updatedAt: 0 };
  useProjectStore.setState({ projects: ['first', 'shop', 'tools'].map((id) => ({ ...project, id })) });
  expect([currentLaunchProjectId('code'), currentLaunchProjectId('design')]).toEqual(['shop', 'first']);
});
