// Says why the last turn of the session on screen failed, until the user dismisses it or sends again.
import { X } from 'lucide-react';
import { memo } from 'react';
import type { TurnErrorKind } from '@/shared/types/turnError';
import { useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import type { ShownTurnError } from '@/ui/foundation/session/types';
import { useActiveSession } from './activeSession';

const UNCLASSIFIED_TITLE = 'Request failed';
const UNCLASSIFIED_RECOVERY_HINT = 'Try sending again. If this conversation keeps failing, start a new session.';

const TITLES: Readonly<Record<TurnErrorKind, string>> = {
  budget_exhausted: 'Budget exhausted',
  rate_limit: 'Rate limited',
  transport_failure: 'Connection error',
  stream_interrupted: 'Connection error',
  provider_5xx: 'Provider error',
  provider_error: 'Provider error',
  bad_request: 'Request failed',
  content_filter: 'Request failed',
  context_window_exceeded: 'Compaction failed',
  invalid_request_payload: 'Request failed',
  model_retired: 'Request failed',
  compaction_failed: 'Compaction failed',
  remote_taken_over: 'Taken over elsewhere',
  remote_dead: 'Remote session ended',
};

export function formatRetryAt(retryAtMs: number | undefined): string | undefined {
  if (retryAtMs === undefined || retryAtMs <= Date.now()) return undefined;
  const retryAt = new Date(retryAtMs);
  const isToday = retryAt.toDateString() === new Date().toDateString();
  return `Retry available at ${isToday ? retryAt.toLocaleTimeString() : retryAt.toLocaleString()}`;
}

export function describeTurnError({ kind, text, retryAtMs, displacedDetail }: ShownTurnError): {
  title: string;
  detail: string;
} {
  const retryLine = formatRetryAt(retryAtMs);
  let detail = text;
  if (retryLine) detail = `${retryLine} (${displacedDetail ?? text})`;
  else if (displacedDetail) detail = `${displacedDetail} (${text})`;
  if (kind) return { title: TITLES[kind], detail };
  const sentence = detail.replace(/[\p{L}\p{N}]$/u, '$&.');
  return { title: UNCLASSIFIED_TITLE, detail: `${sentence} ${UNCLASSIFIED_RECOVERY_HINT}` };
}

export const TurnErrorPopup = memo(function TurnErrorPopup() {
  const sessionId = useActiveSession((session) => session?.sessionId);
  const error = useActiveSession((session) => session?.error);
  const store = useSessionStoreRef();
  if (!sessionId || !error) return null;
  const { title, detail } = describeTurnError(error);
  return (
    <div
      role="alert"
      className="flex animate-fade-in items-start gap-2 rounded-xl border border-destructive/30 bg-surface py-3 pr-3 pl-4 text-sm shadow-md"
    >
      <div className="max-h-40 min-w-0 flex-1 overflow-y-auto wrap-anywhere">
        <div className="font-medium text-destructive">{title}</div>
        <div className="text-muted-foreground">{detail}</div>
      </div>
      <button
        type="button"
        aria-label="Dismiss"
        onClick={() => store.getState().dismissError(sessionId)}
        className="-mt-1 grid size-7 shrink-0 place-items-center rounded-md text-muted-foreground transition-colors hover:bg-hover hover:text-foreground"
      >
        <X />
      </button>
    </div>
  );
});
