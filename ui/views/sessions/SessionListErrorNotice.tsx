// Stands above a view whose list of sessions could not be read.
import { Button } from '@/ui/foundation/kit/Button';

interface SessionListErrorNoticeProps {
  error: string | null;
  onRetry(): void;
}

export function SessionListErrorNotice({ error, onRetry }: SessionListErrorNoticeProps) {
  if (!error) return null;
  return (
    <div
      role="alert"
      className="flex shrink-0 items-center gap-3 border-b bg-destructive/10 px-4 py-1.5 text-destructive"
    >
      <p className="line-clamp-2 min-w-0 flex-1 wrap-anywhere select-text">{error}</p>
      <Button variant="outline" size="xs" onClick={onRetry}>
        Retry
      </Button>
    </div>
  );
}
