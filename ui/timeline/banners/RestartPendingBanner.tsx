// Shown above the composer while the agent has not loaded changed MCP settings, with a button that restarts it.
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { ConfirmDialog } from '@/ui/foundation/kit/ConfirmDialog';
import { type HarnessMcpState, useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';

const EXPLANATION =
  'MCP changes are picked up when the agent restarts. Restarting runs quietly in the background and will not affect your conversation.';

const PHASES = {
  failed: { text: 'The restart failed.', caption: 'Retry' },
  pending: { text: 'The agent restarts automatically once it is idle in all sessions.', caption: 'Restart now' },
  waitsForServer: {
    text: 'The agent restarts automatically once an MCP server has responded or a sign-in has finished.',
    caption: 'Restart now',
  },
  required: { text: 'Click Restart to apply.', caption: 'Restart now' },
} as const;

type Phase = keyof typeof PHASES;

function phaseOf(state: HarnessMcpState): Phase | undefined {
  const { restartRequired, restartPending, restartWaitsFor, reloadStatus } = state;
  if (!restartRequired && !restartPending) return undefined;
  if (reloadStatus === 'failed') return 'failed';
  if (!restartPending) return 'required';
  return restartWaitsFor === 'server' ? 'waitsForServer' : 'pending';
}

function Banner({ phase }: { phase: Phase }) {
  const [asking, setAsking] = useState(false);
  const { retryRestart } = useHarnessMcpStore.getState();
  const { text, caption } = PHASES[phase];
  return (
    <div
      role="status"
      className="mb-2 flex shrink-0 animate-fade-in items-start gap-2.5 rounded-xl border border-attention/30 bg-surface py-3 pr-3 pl-4 shadow-md"
    >
      <TriangleAlert aria-hidden className="mt-0.5 text-attention" />
      <div className="min-w-0 flex-1">
        <p className="font-medium">MCP settings changed</p>
        <p className="text-xs text-pretty text-muted-foreground">{`${EXPLANATION} ${text}`}</p>
      </div>
      <Button variant="outline" size="sm" onClick={() => (phase === 'pending' ? setAsking(true) : void retryRestart())}>
        {caption}
      </Button>
      <ConfirmDialog
        open={asking}
        title="Restart the agent now?"
        description="The agent is still busy. Restarting now cancels its work in all sessions. Your conversation history is kept."
        confirmLabel="Restart now"
        onConfirm={() => {
          setAsking(false);
          void retryRestart({ force: true });
        }}
        onCancel={() => setAsking(false)}
      />
    </div>
  );
}

/**
 * The question's state is part of the banner, so an open question disappears with it and doesn't return with the next
 * one.
 */
export function RestartPendingBanner() {
  const phase = useHarnessMcpStore(phaseOf);
  return phase && <Banner phase={phase} />;
}
