// Chooses the remote workspace for new code sessions that the user starts as "Remote".
import type { RemoteWorkspaceStatus } from '@/shared/types/remoteWorkspaces';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { Badge } from '@/ui/foundation/kit/Badge';
import { Button } from '@/ui/foundation/kit/Button';
import { DialogDescription, DialogTitle } from '@/ui/foundation/kit/Dialog';
import { type SearchableOption, SearchableSelect } from '@/ui/foundation/kit/SearchableSelect';
import { type RemoteWorkspaceFetchState, useRemoteWorkspaceOptions } from '@/ui/foundation/useRemoteWorkspaceOptions';
import {
  Hint,
  type SectionHeaderProps,
  type SectionPanelProps,
  SettingsField,
  SettingsSectionHeader,
  TitledCard,
} from './layout';

const NO_REMOTE_WORKSPACE: SearchableOption = { id: '__none__', label: 'No remote workspace' };
const LOADING_OPTION: SearchableOption = { id: '__loading__', label: 'Loading remote workspaces…', disabled: true };

const STATUS_COPY: Record<RemoteWorkspaceStatus, Pick<SearchableOption, 'desc' | 'disabled'>> = {
  ACTIVE: {},
  SUSPENDED: { desc: "Suspended — sessions can't start until it's reactivated." },
  INITIALIZING: { desc: "Still setting up — bind it once it's active.", disabled: true },
  FAILED: { desc: 'Provisioning failed — pick another workspace.', disabled: true },
  TERMINATED: { desc: 'Terminated — pick another workspace.', disabled: true },
};

function remoteWorkspaceOptions(fetchState: RemoteWorkspaceFetchState, boundId?: string): SearchableOption[] {
  if (fetchState.status === 'loading') return [LOADING_OPTION];
  if (fetchState.status !== 'ready') return [];
  const options = fetchState.workspaces.map(({ id, name, status }) => ({ id, label: name, ...STATUS_COPY[status] }));
  const isKnown = !boundId || options.some(({ id }) => id === boundId);
  return isKnown ? options : [...options, { id: boundId, label: `Unavailable workspace (${boundId})`, disabled: true }];
}

const NO_MATCH_LABELS: Record<RemoteWorkspaceFetchState['status'], string | undefined> = {
  loading: 'Still loading…',
  error: undefined,
  ready: 'No workspaces match',
};

export const RemoteWorkspacesSectionHeader = ({ onClose }: SectionHeaderProps) => (
  <SettingsSectionHeader onClose={onClose}>
    <div className="flex items-center gap-2">
      <DialogTitle>Remote workspaces</DialogTitle>
      <Badge>BETA</Badge>
    </div>
    <DialogDescription>Save a global remote workspace preference.</DialogDescription>
  </SettingsSectionHeader>
);

export function RemoteWorkspacesSectionPanel({ form }: SectionPanelProps) {
  const { remoteWorkspace, setRemoteWorkspace, ready, saving } = form;
  const { fetchState, retry } = useRemoteWorkspaceOptions();
  const boundId = remoteWorkspace?.workspaceId;
  const disabled = !ready || saving;
  return (
    <TitledCard title="Global remote workspace">
      <Hint>Your selection is saved globally. Existing sessions keep their original environment.</Hint>
      <SettingsField label="Remote workspace">
        <SearchableSelect
          ariaLabel="Remote workspace"
          options={[NO_REMOTE_WORKSPACE, ...remoteWorkspaceOptions(fetchState, boundId)]}
          value={boundId ?? NO_REMOTE_WORKSPACE.id}
          onValueChange={(id) => setRemoteWorkspace(id === NO_REMOTE_WORKSPACE.id ? null : { workspaceId: id })}
          placeholder="No remote workspace selected"
          searchPlaceholder="Search workspaces"
          noMatchLabel={NO_MATCH_LABELS[fetchState.status]}
          disabled={disabled}
          menuClassName="w-(--radix-dropdown-menu-trigger-width) max-w-none min-w-48"
        />
      </SettingsField>
      {fetchState.status === 'ready' && fetchState.workspaces.length === 0 && (
        <Hint>No personal remote workspaces. Create a workspace in Vexel Console to get started.</Hint>
      )}
      {fetchState.status === 'error' && (
        <Alert variant="destructive">
          <AlertDescription>{fetchState.message}</AlertDescription>
          <Button
            variant="outline"
            size="xs"
            className="justify-self-start"
            disabled={disabled}
            onClick={() => void retry()}
          >
            Retry
          </Button>
        </Alert>
      )}
    </TitledCard>
  );
}
