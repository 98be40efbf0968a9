// The application beside remote workspaces, for tests that drive the real window.
import { afterEach, beforeEach } from 'vitest';
import { startWorkspaces, type WorkspaceDouble } from '@/test/doubles/workspace/start';
import { useChats } from './conversation';

/** As `useChats`, with the double of the workspaces. The web API's one hands out the tokens for it. */
export function useRemoteWork() {
  const chats = useChats();
  let workspaces: WorkspaceDouble;
  beforeEach(async () => void (workspaces = await startWorkspaces(chats.dir())));
  afterEach(() => workspaces.stop());
  return { ...chats, workspaces: () => workspaces };
}
