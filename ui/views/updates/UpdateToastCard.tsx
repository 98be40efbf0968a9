// The notice about the current status of an update.
import { CircleAlert, CircleCheck } from 'lucide-react';
import { APP_NAME } from '@/shared/constants/app';
import type { UpdateStatus } from '@/shared/types/updates';
import { ProgressBar } from '@/ui/foundation/kit/ProgressBar';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { ToastCard, ToastCardBody } from '@/ui/foundation/kit/ToastCard';
import { downloadPercent, installUpdate, runUpdateOperation } from '@/ui/foundation/stores/updateStore';
import type { MoveState } from '@/ui/settings/updates/moveApplication';
import { CtaButton, UpdateFailureMessage } from '@/ui/settings/updates/UpdateFailureMessage';

interface UpdateToastCardProps {
  event: UpdateStatus;
  onClose: () => void;
  onMove?: () => void;
  moveState?: MoveState;
}

export function UpdateToastCard({ event, onClose, onMove, moveState }: UpdateToastCardProps) {
  const { version, reason } = event;
  switch (event.status) {
    case 'available':
      return (
        <ToastCard onClose={onClose}>
          <ToastCardBody title="Update available" subtitle={`${APP_NAME} v${version} is ready for download.`} />
          <CtaButton
            label="Update"
            onClick={({ currentTarget }) => {
              // Blur first, so that focus returns to where it was: the next card has no such button.
              currentTarget.blur();
              void runUpdateOperation('downloadUpdate');
            }}
          />
        </ToastCard>
      );
    case 'downloading': {
      const percent = downloadPercent(event);
      return (
        <ToastCard onClose={onClose}>
          <ToastCardBody
            icon={<Spinner className="mt-0.5" />}
            title="Downloading update"
            subtitle={`${percent}% complete`}
          />
          <ProgressBar label="Update download" percent={percent} />
        </ToastCard>
      );
    }
    case 'downloaded':
      return (
        <ToastCard onClose={onClose}>
          <ToastCardBody title="Update is ready" subtitle="Restart the application to finish the update." />
          <CtaButton label="Restart" onClick={() => void installUpdate()} />
        </ToastCard>
      );
    case 'updated':
      return (
        <ToastCard variant="success" onClose={onClose}>
          <ToastCardBody
            icon={<CircleCheck className="text-success" />}
            title="Update finished"
            subtitle={`${APP_NAME} has been updated to v${version}`}
          />
        </ToastCard>
      );
    case 'error':
      return (
        <ToastCard onClose={onClose}>
          <ToastCardBody
            icon={<CircleAlert className="text-destructive" />}
            title="Update failed"
            subtitle={<UpdateFailureMessage reason={reason} version={version} onMove={onMove} moveState={moveState} />}
          />
        </ToastCard>
      );
    case 'idle':
    case 'checking':
      return null;
  }
}
