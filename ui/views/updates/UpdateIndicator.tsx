// The top bar's update button. It shows that an update is available, is being downloaded, or needs a restart.
import { Download, RefreshCw, RotateCw } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { useSettingsStore } from '@/ui/foundation/stores/settingsStore';
import { runUpdateOperation, downloadPercent, useUpdateStore } from '@/ui/foundation/stores/updateStore';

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
        <UpdatePill
          title={`Restart to update to v${state.version}`}
          onClick={() => void runUpdateOperation('installUpdate')}
        >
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
