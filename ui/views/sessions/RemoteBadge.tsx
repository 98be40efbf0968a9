// Marks a session that runs in a remote workspace, and names the workspace.
import { Cloud } from 'lucide-react';
import type { SessionMeta } from '@/shared/types/session';
import { cn } from '@/ui/foundation/kit/cn';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { useRemoteWorkspaceOptions } from '@/ui/foundation/useRemoteWorkspaceOptions';

interface BadgeProps {
  /** The session's row is the one that Tab focuses in the list. */
  isStop: boolean;
  /** Opens the session, like a click anywhere else on its row. */
  onClick(): void;
  className: string;
}

function RemoteBadge({ workspaceId, isStop, onClick, className }: BadgeProps & { workspaceId: string }) {
  const { fetchState } = useRemoteWorkspaceOptions();
  const workspaces = fetchState.status === 'ready' ? fetchState.workspaces : [];
  const name = workspaces.find(({ id }) => id === workspaceId)?.name;
  const label = name ? `Runs remotely in ${name}` : 'Runs in a remote workspace';
  return (
    <Tooltip content={label}>
      <span
        role="img"
        aria-label={label}
        tabIndex={isStop ? 0 : -1}
        onClick={onClick}
        className={cn('flex rounded-sm', className)}
      >
        <Cloud className="size-3.5" />
      </span>
    </Tooltip>
  );
}

/** The badge can be focused, so place it beside the row's button, never inside it. */
export const SessionRemoteBadge = ({
  session: { environment },
  ...badge
}: BadgeProps & { session: Pick<SessionMeta, 'environment'> }) =>
  environment.kind === 'remote' && <RemoteBadge workspaceId={environment.workspaceId} {...badge} />;
