// The buttons for the next step of an update.
import { Download, type LucideIcon, RefreshCw, RotateCw } from 'lucide-react';
import { type Ref, useRef, useState } from 'react';
import type { UpdateStatus } from '@/shared/types/updates';
import { Button } from '@/ui/foundation/kit/Button';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { installUpdate, runUpdateOperation, useUpdateStore } from '@/ui/foundation/stores/updateStore';
import type { MoveState } from './moveApplication';

interface Action {
  label: string;
  /** The accessible name. */
  name: string;
  /** Nothing depends on this action, so its button is less prominent. */
  isOptional?: boolean;
  /** Undefined while the updater is working and there is nothing to click. */
  run?: { operation: 'checkForUpdates' | 'downloadUpdate' | 'installUpdate'; icon: LucideIcon };
}

const CHECK = { operation: 'checkForUpdates', icon: RefreshCw } as const;

function getActionConfig(status: UpdateStatus['status'], isAutomatic: boolean): Action {
  switch (status) {
    case 'idle':
    case 'updated':
      return { label: 'Check for updates', name: 'Check for updates', isOptional: true, run: CHECK };
    case 'error':
      return { label: 'Retry', name: 'Retry update check', run: CHECK };
    case 'available':
      return isAutomatic
        ? { label: 'Downloading update…', name: 'Downloading update automatically' }
        : { label: 'Download update', name: 'Download update', run: { operation: 'downloadUpdate', icon: Download } };
    case 'downloading':
      return { label: 'Downloading update…', name: 'Downloading update' };
    case 'downloaded':
      return {
        label: 'Install & restart',
        name: 'Install update and restart',
        run: { operation: 'installUpdate', icon: RotateCw },
      };
    case 'checking':
      return { label: 'Checking for updates…', name: 'Checking for updates', isOptional: true };
  }
}

function ActionButton({ label, name, isOptional, run, ref }: Action & { ref: Ref<HTMLButtonElement> }) {
  const [pending, setPending] = useState(false);
  async function act(): Promise<void> {
    if (!run) return;
    setPending(true);
    await (run.operation === 'installUpdate' ? installUpdate() : runUpdateOperation(run.operation));
    setPending(false);
  }
  return (
    <Button
      ref={ref}
      variant={isOptional ? 'outline' : 'default'}
      aria-label={name}
      busy={!run || pending}
      {...oncePerGesture(() => void act())}
    >
      {run ? <run.icon aria-hidden /> : <Spinner />}
      {label}
    </Button>
  );
}

export interface MoveProps {
  moveState: MoveState;
  onMove: () => void;
}

export function UpdateHeaderActions({ autoDownload, moveState, onMove }: MoveProps & { autoDownload: boolean }) {
  const { status, reason, isCancelled } = useUpdateStore((all) => all.state);
  const mustMove = status === 'error' && reason === 'authorizationDenied';
  // A retry would fail for the same reason.
  const canRetry = !mustMove && !(status === 'error' && reason === 'readOnlyVolume');
  const moving = moveState === 'moving';

  const actionButton = useRef<HTMLButtonElement>(null);
  function cancelDownload(): void {
    // This button disappears with the download, so move the focus away first.
    actionButton.current?.focus();
    void runUpdateOperation('cancelUpdateDownload');
  }

  return (
    <div className="flex shrink-0 flex-wrap gap-2">
      {status === 'downloading' && (
        <Button variant="outline" aria-label="Cancel update download" onClick={cancelDownload}>
          Cancel
        </Button>
      )}
      {canRetry && <ActionButton ref={actionButton} {...getActionConfig(status, autoDownload && !isCancelled)} />}
      {mustMove && (
        <Button aria-label="Move the app to your personal Applications folder" busy={moving} onClick={onMove}>
          {moving && <Spinner />}
          {moving ? 'Moving…' : 'Move to my Applications folder'}
        </Button>
      )}
    </div>
  );
}
