// A server's status as a small coloured dot.
import { cn } from '@/ui/foundation/kit/cn';
import { dotPresentation, type StatusPresentation } from './statusPresentation';
import type { ServerStatus } from './useServerStatus';

const COLOURS: Readonly<Record<StatusPresentation['tone'], string>> = {
  configured: 'bg-faint',
  probing: 'animate-pulse bg-success/50',
  connected: 'bg-success ring-3 ring-success/15',
  'needs-auth': 'bg-attention',
  error: 'bg-destructive',
};

interface ServerStatusDotProps {
  serverId: string;
  status: ServerStatus | null;
  label?: string;
}

export function ServerStatusDot({ serverId, status, label }: ServerStatusDotProps) {
  const { tone, label: toneLabel } = dotPresentation(status);
  return (
    <span
      role="img"
      aria-label={label ?? toneLabel}
      title={label ?? toneLabel}
      data-server-id={serverId}
      data-tone={tone}
      className={cn('size-2 shrink-0 rounded-full', COLOURS[tone])}
    />
  );
}
