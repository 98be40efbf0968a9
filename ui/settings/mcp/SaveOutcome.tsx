// Shows why a save failed, or the restart after it, with buttons to recover.
import { CircleAlert } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { Button, type ButtonProps } from '@/ui/foundation/kit/Button';
import { isSavingOrReloading, useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import type { SaveActions } from './useSaveActions';

const RecoveryButton = (props: ButtonProps) => <Button size="sm" variant="outline" {...props} />;

function RecoveryActions({ actions }: { actions: SaveActions }) {
  const state = useHarnessMcpStore();
  const { restartRequired, reloadStatus, reloading, conflictMode, pendingChanges, retryRestart } = state;
  const busy = isSavingOrReloading(state);
  return (
    <div className="flex flex-wrap justify-end gap-2 empty:hidden">
      {restartRequired && (reloadStatus === 'busy' || reloadStatus === 'failed') && (
        <RecoveryButton busy={reloading} onClick={() => void retryRestart()}>
          {reloading ? 'Restarting…' : 'Retry restart'}
        </RecoveryButton>
      )}
      {(conflictMode || pendingChanges.length > 0) && (
        <>
          <RecoveryButton busy={busy} onClick={conflictMode ? actions.rebaseAndRetrySave : actions.retrySave}>
            {conflictMode ? 'Rebase & retry' : 'Retry save'}
          </RecoveryButton>
          <RecoveryButton busy={busy} onClick={actions.discardChanges}>
            Discard change
          </RecoveryButton>
        </>
      )}
    </div>
  );
}

export function SaveOutcome({ actions }: { actions: SaveActions }) {
  const error = useHarnessMcpStore((state) => state.error);
  const { actionMessage } = actions;
  const block = useRef<HTMLDivElement>(null);

  // Scroll to the error. It may be out of view below a long list, which shows the change as if it were saved.
  useEffect(() => {
    if (error || actionMessage) block.current?.scrollIntoView({ block: 'nearest' });
  }, [error, actionMessage]);

  return (
    <div ref={block} className="flex scroll-mb-6 flex-col gap-3">
      {error && (
        <p role="alert" className="wrap-anywhere text-destructive">
          {error}
        </p>
      )}
      {actionMessage && (
        <Alert variant="destructive">
          <CircleAlert aria-hidden />
          <AlertDescription>{actionMessage}</AlertDescription>
        </Alert>
      )}
      <RecoveryActions actions={actions} />
    </div>
  );
}
