// Where a new session runs: on this computer, or in the remote workspace that is selected in the settings.
import { LOCAL_SESSION_ENVIRONMENT, type SessionEnvironment, type SessionScope } from '@/shared/types/session';
import type { RemoteWorkspaceBinding } from '@/ui/foundation/configDefaults';

/** Undefined if there is no choice. Only code sessions have one, and only if a remote workspace is selected. */
export function launchEnvironment(
  scope: SessionScope,
  workspace: RemoteWorkspaceBinding | null,
  kind: SessionEnvironment['kind'] | undefined,
): SessionEnvironment | undefined {
  if (scope !== 'code' || !workspace) return undefined;
  return kind === 'remote' ? { kind, workspaceId: workspace.workspaceId } : LOCAL_SESSION_ENVIRONMENT;
}
