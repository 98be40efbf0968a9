// The MCP configuration file: whether the agent has loaded it, where it is, and a button to read it again.
import { ChevronDown } from 'lucide-react';
import { Badge, type BadgeVariant } from '@/ui/foundation/kit/Badge';
import { Button } from '@/ui/foundation/kit/Button';
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '@/ui/foundation/kit/Collapsible';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { type HarnessMcpState, isSavingOrReloading, useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';

export const UNREADABLE_FILE = 'The MCP config file could not be read. Fix the file, then reload from disk.';

const FILE_STATUS = {
  unreadable: {
    label: 'Read error',
    description: UNREADABLE_FILE,
    variant: 'destructive',
  },
  failed: {
    label: 'Restart failed',
    description: 'Config was saved, but the agent could not reload. Use Retry restart.',
    variant: 'destructive',
  },
  busy: {
    label: 'Restart pending',
    description: 'Config was saved. The agent will reload when it is no longer busy.',
    variant: 'warning',
  },
  required: {
    label: 'Needs reload',
    description: 'Config changed. The agent still needs to reload to pick up the changes.',
    variant: 'secondary',
  },
  reloaded: {
    label: 'Reloaded',
    description: 'MCP config was saved and the agent reloaded so it can use the updated servers.',
    variant: 'success',
  },
} satisfies Record<string, { label: string; description: string; variant: BadgeVariant }>;

/** Returns undefined if the file is saved and there is nothing to report. */
function effectiveStatus({ view, restartRequired, reloadStatus }: HarnessMcpState) {
  if (view?.error) return FILE_STATUS.unreadable;
  if (!restartRequired) return reloadStatus === 'reloaded' ? FILE_STATUS.reloaded : undefined;
  return reloadStatus === 'failed' || reloadStatus === 'busy' ? FILE_STATUS[reloadStatus] : FILE_STATUS.required;
}

export function ConfigControls({ filePath }: { filePath: string }) {
  const status = useHarnessMcpStore(effectiveStatus);
  const loading = useHarnessMcpStore((state) => state.loading);
  const busy = useHarnessMcpStore(isSavingOrReloading);
  const { revealConfig, loadConfig } = useHarnessMcpStore.getState();
  // Ignore a missing file manager: there is nothing wrong with the file, and its path is visible here.
  const reveal = () => void revealConfig().catch(() => {});

  return (
    <SettingsCard className="p-3">
      <Collapsible>
        <CollapsibleTrigger>
          <span className="flex min-w-0 flex-1 flex-col">
            <span className="font-semibold">Configuration file</span>
            <span className="text-xs font-normal text-muted-foreground">
              Secrets stay in this file with restricted file permissions.
            </span>
          </span>
          {status && (
            <Tooltip content={status.description}>
              <Badge role="img" variant={status.variant} aria-label={`${status.label}. ${status.description}`}>
                {status.label}
              </Badge>
            </Tooltip>
          )}
          <ChevronDown />
        </CollapsibleTrigger>
        <CollapsibleContent className="pt-3">
          <p title={filePath} className="truncate rounded-md bg-code px-2 py-1.5 font-mono text-xs">
            {filePath}
          </p>
          <div className="flex flex-wrap gap-2">
            <Button size="sm" variant="outline" onClick={reveal}>
              Reveal config file
            </Button>
            <Button size="sm" variant="outline" busy={loading || busy} onClick={() => void loadConfig()}>
              {loading ? 'Loading…' : 'Reload from disk'}
            </Button>
          </div>
        </CollapsibleContent>
      </Collapsible>
    </SettingsCard>
  );
}
