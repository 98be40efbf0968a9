// Runs the application with remote workspaces, for tests that drive the real window.
import { afterEach, beforeEach } from 'vitest';
import { startWorkspaces, type WorkspaceDouble } from '@/test/doubles/workspace/start';
import { useChats } from './conversation';

/** Like `useChats`, but with the double of the workspaces. The double of the web API issues their tokens. */
export function useRemoteWork() {
  const chats = useChats();
  let workspaces: WorkspaceDouble;
  beforeEach(async () => void (workspaces = await startWorkspaces(chats.dir())));
  afterEach(() => workspaces.stop());
  return { ...chats, workspaces: () => workspaces };
}
