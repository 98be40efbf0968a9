// Coloured dots that show a session's status in its row.
import { cn } from '@/ui/foundation/kit/cn';
import { useSessionStore } from '@/ui/foundation/session/modeSession';

const COLORS = {
  running: 'bg-accent animate-pulse',
  current: 'bg-accent',
  attention: 'bg-attention',
  failed: 'bg-destructive',
  quiet: 'bg-faint',
};

interface DotProps {
  kind: keyof typeof COLORS;
  title: string;
  label?: string;
  className?: string;
}

export const Dot = ({ kind, title, label = title, className }: DotProps) => (
  <span
    role="img"
    aria-label={label}
    title={title}
    className={cn('size-1.5 shrink-0 rounded-full', COLORS[kind], className)}
  />
);

/** Shown if the session's composer contains a prompt that was refused. */
export function RecoveredDraftDot({ sessionId, className }: { sessionId: string; className?: string }) {
  const isRecovered = useSessionStore((state) => !!state.sessions[sessionId]?.draftRecovered);
  return (
    isRecovered && (
      <Dot
        kind="attention"
        title="Unsent draft recovered after sign-in required"
        label="Recovered draft waiting to be re-sent"
        className={className}
      />
    )
  );
}
