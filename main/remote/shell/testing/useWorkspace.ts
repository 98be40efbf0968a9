// Starts a test workspace with real commands, git and terminals, and creates the service that connects to it.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { issueWorkspaceToken } from '@/test/doubles/workspace/shared';
import { startWorkspaces, type WorkspaceDouble } from '@/test/doubles/workspace/start';
import { removeDir } from '@/test/support/tempDir';
import { WorkspaceShellService, type WorkspaceShellParts } from '../workspaceShell';

export const WORKSPACE_ID = 'harbour';

export function useWorkspace() {
  const dir = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'tavrin-workspace-')));
  let double: WorkspaceDouble;
  beforeAll(async () => {
    double = await startWorkspaces(dir);
  });
  // The workspace reads the tokens that this process issues from this folder.
  beforeEach(() => void vi.stubEnv('VEXEL_WORKSPACES', path.join(dir, 'workspaces')));
  afterAll(async () => {
    await double.stop();
    await removeDir(dir);
  });

  const account: WorkspaceShellParts['account'] = { getCurrentOrganization: async () => ({ id: 'org', name: 'Org' }) };
  const workspaces: WorkspaceShellParts['workspaces'] = {
    getRemoteWorkspace: async (_organizationId, id) => ({ id, name: id, uri: `${double.url}/${id}` }),
    exchangeWorkspaceToken: async (id) => ({ token: issueWorkspaceToken(id) }),
  };
  return {
    /** Creates the service with some of its dependencies replaced. */
    shellWith: (parts: { account?: typeof account } & Partial<typeof workspaces> = {}) =>
      new WorkspaceShellService({ account: parts.account ?? account, workspaces: { ...workspaces, ...parts } }),
    double: () => double,
    home: () => double.homeOf(WORKSPACE_ID),
  };
}
