// The "MCP Servers" section: the user's own servers, and the configuration file that contains them.
import { Plus, Server } from 'lucide-react';
import { useEffect, useState } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { Button } from '@/ui/foundation/kit/Button';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { ConfirmDialog } from '@/ui/foundation/kit/ConfirmDialog';
import { DialogDescription, DialogTitle } from '@/ui/foundation/kit/Dialog';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { isSavingOrReloading, useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import { Hint, type SectionHeaderProps, SettingsSectionHeader } from '../layout';
import { ConfigControls, UNREADABLE_FILE } from './ConfigControls';
import { ConfigError } from './ConfigError';
import { McpServerForm } from './form/McpServerForm';
import { LegacyBanner } from './LegacyBanner';
import { ProbeCoordinatorProvider, useProbeCoordinator } from './probes/ProbeCoordinator';
import { SaveOutcome } from './SaveOutcome';
import { closeForm, requestAddServerForm, useMcpSectionStore } from './sectionStore';
import { ServerCard } from './ServerCard';
import { deriveMutationsDisabled, useVisibleServers } from './serverList';
import { type SaveActions, useSaveActions } from './useSaveActions';

const USUAL_FILE_PATH = '~/.config/vexel/harness/mcp.json';

function AddServerButton() {
  const disabled = useHarnessMcpStore(deriveMutationsDisabled);
  return (
    <Button disabled={disabled} onClick={requestAddServerForm}>
      <Plus aria-hidden />
      Add MCP server
    </Button>
  );
}

export function McpSectionHeader({ onClose }: SectionHeaderProps) {
  const hasServers = useVisibleServers().length > 0;
  return (
    <SettingsSectionHeader onClose={onClose}>
      <div className="flex flex-wrap items-start justify-between gap-x-4 gap-y-3">
        <div className="flex flex-col gap-0.5">
          <DialogTitle>MCP Servers</DialogTitle>
          <DialogDescription>Manage harness-wide MCP server configuration</DialogDescription>
        </div>
        {hasServers && (
          <div className="-mt-1 flex">
            <AddServerButton />
          </div>
        )}
      </div>
    </SettingsSectionHeader>
  );
}

function EmptyStates() {
  const { loading, view, error, loadConfig } = useHarnessMcpStore();
  if (loading) return <PaneNotice isDelayed>Loading configuration…</PaneNotice>;
  if (view?.error) return null;
  // The file can't be read, so don't say that it has no servers. Adding one would fail too.
  if (!view && error) {
    return (
      <SettingsCard className="flex flex-wrap items-center justify-between gap-3">
        <p>{UNREADABLE_FILE}</p>
        <Button size="sm" variant="outline" onClick={() => void loadConfig()}>
          Reload from disk
        </Button>
      </SettingsCard>
    );
  }
  return (
    <SettingsCard className="flex flex-col items-center gap-1 py-10 text-center">
      <Server aria-hidden className="mb-2 size-6! text-muted-foreground" />
      <h3 className="font-semibold">No MCP servers configured</h3>
      <p className="mb-3 text-muted-foreground">Add a local process or a remote URL to get started.</p>
      <AddServerButton />
    </SettingsCard>
  );
}

function ServerList({ actions }: { actions: SaveActions }) {
  const servers = useVisibleServers();
  const { cancelProbe } = useProbeCoordinator();
  // Keep showing the name while the dialog fades out.
  const [removal, setRemoval] = useState({ id: '', asking: false });
  const stopAsking = () => setRemoval({ ...removal, asking: false });

  function removeServer(): void {
    stopAsking();
    void actions.applyChange({ op: 'remove', id: removal.id });
    // The card disappears, and with it the only button that could cancel the probe of a server that never answers.
    cancelProbe(removal.id);
  }

  return (
    <>
      {servers.length > 0 && (
        <div className="grid max-h-[50vh] gap-3 overflow-y-auto @xl:grid-cols-2">
          {servers.map((server) => (
            <ServerCard
              key={server.id}
              server={server}
              actions={actions}
              onRemove={() => setRemoval({ id: server.id, asking: true })}
            />
          ))}
        </div>
      )}
      <ConfirmDialog
        open={removal.asking}
        title={
          <>
            Remove MCP server "<span {...USER_CONTENT}>{showInvisibleCharacters(removal.id)}</span>"?
          </>
        }
        confirmLabel="OK"
        confirmVariant="destructive"
        onConfirm={removeServer}
        onCancel={stopAsking}
      />
    </>
  );
}

const importName = (name: unknown) => (typeof name === 'string' ? name : JSON.stringify(name));

function McpServersSettingsContent() {
  const view = useHarnessMcpStore((state) => state.view);
  const busy = useHarnessMcpStore(isSavingOrReloading);
  const isEmpty = useVisibleServers().length === 0;
  const { formOpen, editingServer } = useMcpSectionStore();
  const actions = useSaveActions();
  const filePath = view?.filePath ?? USUAL_FILE_PATH;

  useEffect(() => {
    void useHarnessMcpStore.getState().loadConfig();
    return closeForm;
  }, []);

  return (
    <>
      <LegacyBanner />
      {isEmpty && <EmptyStates />}
      {!!view?.imports?.length && (
        <Hint>
          External configuration imports enabled: {view.imports.map(importName).join(', ')}. Additional servers may be
          available from these sources.
        </Hint>
      )}
      <ServerList actions={actions} />
      {view?.revision && <ConfigControls filePath={filePath} />}
      <Hint>
        The harness owns connections, OAuth, and tool execution. An active project&apos;s{' '}
        <code className="font-mono">.vexel/mcp.json</code> may add or override servers for that project.
      </Hint>
      <ConfigError filePath={filePath} configError={view?.error} />
      <SaveOutcome actions={actions} />
      <McpServerForm
        open={formOpen}
        onOpenChange={(open) => !open && closeForm()}
        server={editingServer}
        onApply={actions.applyChange}
        saving={busy}
        onDiscardQueued={actions.discardChanges}
      />
    </>
  );
}

export const McpSectionPanel = () => (
  <ProbeCoordinatorProvider>
    <McpServersSettingsContent />
  </ProbeCoordinatorProvider>
);
