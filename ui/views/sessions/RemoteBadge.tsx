// Marks a session that runs elsewhere.
import { Cloud } from 'lucide-react';
import type { SessionMetaView } from '@/bridge/events';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';

const LABEL = 'Runs in a remote workspace';

export const SessionRemoteBadge = ({ session }: { session: Pick<SessionMetaView, 'environment'> }) =>
  session.environment.kind === 'remote' && (
    <Tooltip content={LABEL}>
      <span role="img" aria-label={LABEL} tabIndex={0} className="flex rounded-sm">
        <Cloud className="size-3.5" />
      </span>
    </Tooltip>
  );
