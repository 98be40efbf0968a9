// Loads the lists that every mode needs, and shows an error above the view if that fails.
import { useEffect } from 'react';
import { loggableError } from '@/ui/foundation/errorMessage';
import { Button } from '@/ui/foundation/kit/Button';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';

/** Only the sessions' error is shown: whatever prevents listing the projects prevents listing the sessions too. */
function readLists(): void {
  const loading = useProjectStore.getState().loadProjects();
  loading.catch((error: unknown) => console.error('[sessions] loadProjects failed:', loggableError(error)));
  void useSessionDataStore.getState().loadSessions();
}

export function SessionListErrorNotice() {
  const error = useSessionDataStore((state) => state.listError);
  useEffect(readLists, []);
  if (error === undefined) return null;
  return (
    <div
      role="alert"
      className="flex shrink-0 items-center gap-3 border-b bg-destructive/10 px-4 py-1.5 text-destructive"
    >
      <p className="line-clamp-2 min-w-0 flex-1 wrap-anywhere select-text">{error}</p>
      <Button variant="outline" size="xs" onClick={readLists}>
        Retry
      </Button>
    </div>
  );
}
