// The top bar's update button. It shows that an update is available, is being downloaded, or needs a restart.
import { Download, RefreshCw, RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { ConfirmDialog } from '@/ui/foundation/kit/ConfirmDialog';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { useSettingsStore } from '@/ui/foundation/stores/settingsStore';
import { downloadPercent, installUpdate, runUpdateOperation, useUpdateStore } from '@/ui/foundation/stores/updateStore';

interface UpdatePillProps {
  /** The accessible name, and the tooltip's text. */
  title: string;
  onClick: () => void;
  children: ReactNode;
}

const UpdatePill = ({ title, onClick, children }: UpdatePillProps) => (
  <Tooltip content={title}>
    <Button
      variant="ghost"
      size="xs"
      aria-label={title}
      onClick={onClick}
      className="app-no-drag mr-1 rounded-full font-semibold text-accent"
    >
      {children}
    </Button>
  </Tooltip>
);

/** For all buttons that restart the application to update it. */
export function RestartQuestion() {
  const isAsked = useUpdateStore((all) => all.isRestartAsked);
  const close = () => useUpdateStore.setState({ isRestartAsked: false });
  return (
    <ConfirmDialog
      open={isAsked}
      title="Restart the application now?"
      description="The agent is still busy. Restarting now cancels its work in all sessions. If you cancel, the update is installed when you quit."
      confirmLabel="Restart now"
      onConfirm={() => {
        close();
        void runUpdateOperation('installUpdate');
      }}
      onCancel={close}
    />
  );
}

export function UpdateIndicator() {
  const state = useUpdateStore((all) => all.state);
  switch (state.status) {
    case 'available':
      return (
        <UpdatePill
          title={`Download update (v${state.version})`}
          onClick={() => void runUpdateOperation('downloadUpdate')}
        >
          <Download aria-hidden />
          <span className="max-sm:hidden">Download</span>
        </UpdatePill>
      );
    case 'downloading': {
      const percent = `${downloadPercent(state)}%`;
      return (
        <UpdatePill
          title={`Downloading update — ${percent} · open update settings`}
          onClick={() => useSettingsStore.getState().openSettings('updates')}
        >
          <RefreshCw aria-hidden className="animate-spin" />
          {percent}
        </UpdatePill>
      );
    }
    case 'downloaded':
      return (
        <UpdatePill title={`Restart to update to v${state.version}`} onClick={() => void installUpdate()}>
          <RotateCw aria-hidden />
          <span className="max-sm:hidden">Update</span>
        </UpdatePill>
      );
    case 'idle':
    case 'checking':
    case 'updated':
    case 'error':
      return null;
  }
}
