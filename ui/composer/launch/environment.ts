// Where a new session runs: on this computer, or in the remote workspace that is bound in the settings.
import { LOCAL_SESSION_ENVIRONMENT, type SessionEnvironment, type SessionScope } from '@/shared/types/session';
import type { RemoteWorkspaceBinding } from '@/ui/foundation/configDefaults';

/** Nothing where there is no choice: code sessions alone have it, and only with a workspace. */
export function launchEnvironment(
  scope: SessionScope,
  workspace: RemoteWorkspaceBinding | null,
  kind: SessionEnvironment['kind'] | undefined,
): SessionEnvironment | undefined {
  if (scope !== 'code' || !workspace) return undefined;
  return kind === 'remote' ? { kind, workspaceId: workspace.workspaceId } : LOCAL_SESSION_ENVIRONMENT;
}
