// The dots by which a row says how its chat stands.
import { cn } from '@/ui/foundation/kit/cn';
import { useChatSessionStore } from '@/ui/foundation/session/sessionStore';

const COLORS = { running: 'bg-accent animate-pulse', attention: 'bg-attention', failed: 'bg-destructive' };

interface DotProps {
  kind: keyof typeof COLORS;
  title: string;
  label?: string;
}

export const Dot = ({ kind, title, label = title }: DotProps) => (
  <span role="img" aria-label={label} title={title} className={cn('size-1.5 shrink-0 rounded-full', COLORS[kind])} />
);

/** A prompt that was refused waits in the chat's composer. */
export function TabRecoveryDot({ sessionId }: { sessionId: string }) {
  const isRecovered = useChatSessionStore((state) => !!state.sessions[sessionId]?.draftRecovered);
  return (
    isRecovered && (
      <Dot
        kind="attention"
        title="Unsent draft recovered after sign-in required"
        label="Recovered draft waiting to be re-sent"
      />
    )
  );
}
