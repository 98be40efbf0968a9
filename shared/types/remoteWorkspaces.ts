// A machine of the user's organization that sessions can run on.

export const REMOTE_WORKSPACE_STATUSES = ['ACTIVE', 'SUSPENDED', 'INITIALIZING', 'FAILED', 'TERMINATED'] as const;
export type RemoteWorkspaceStatus = (typeof REMOTE_WORKSPACE_STATUSES)[number];

export interface RemoteWorkspaceSummary {
  id: string;
  name: string;
  status: RemoteWorkspaceStatus;
}
