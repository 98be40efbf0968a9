// The "Updates" section: the status of the next version, and whether updates are downloaded automatically.
import { CircleAlert, CircleCheck, type LucideIcon } from 'lucide-react';
import { useState } from 'react';
import { APP_NAME } from '@/shared/constants/app';
import type { UpdateStatus } from '@/shared/types/updates';
import { Badge, type BadgeVariant } from '@/ui/foundation/kit/Badge';
import { cn } from '@/ui/foundation/kit/cn';
import { ProgressBar } from '@/ui/foundation/kit/ProgressBar';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import {
  downloadPercent,
  resolvePendingVersion,
  type UpdateFailure,
  useUpdateStore,
} from '@/ui/foundation/stores/updateStore';
import { CheckboxRow, Hint, plainHeader } from '../layout';
import { moveApplication, type MoveState } from './moveApplication';
import { MoveOutcome, UpdateFailureMessage } from './UpdateFailureMessage';
import { type MoveProps, UpdateHeaderActions } from './UpdateHeaderActions';
import { useUpdateSettings } from './useUpdateSettings';

interface StatusLabel {
  label: string;
  variant: BadgeVariant;
  icon?: LucideIcon;
}

const STATUS_CONFIG: Record<UpdateStatus['status'], StatusLabel> = {
  idle: { label: 'Up to date', variant: 'success' },
  checking: { label: 'Up to date', variant: 'success' },
  available: { label: 'Update available', variant: 'default' },
  downloading: { label: 'Downloading', variant: 'default' },
  downloaded: { label: 'Update downloaded', variant: 'success', icon: CircleCheck },
  updated: { label: 'Vexel is up to date.', variant: 'success', icon: CircleCheck },
  error: { label: 'Update check failed', variant: 'destructive', icon: CircleAlert },
};
const INSTALL_FAILED: StatusLabel = { label: 'Update failed', variant: 'destructive', icon: CircleAlert };

function StatusBadge({ status, installFailed }: Pick<UpdateStatus, 'status'> & { installFailed: boolean }) {
  const { label, variant, icon: Icon } = installFailed ? INSTALL_FAILED : STATUS_CONFIG[status];
  return (
    <Badge variant={variant}>
      {Icon && <Icon aria-hidden className="size-3" />}
      {label}
    </Badge>
  );
}

const UpdateErrorSection = ({ failure, moveState, onMove }: MoveProps & { failure: UpdateFailure }) => (
  <div className="mt-3 flex flex-col gap-2 text-pretty text-destructive">
    <UpdateFailureMessage {...failure} onMove={onMove} />
    {failure.reason === 'authorizationDenied' && <MoveOutcome state={moveState} />}
  </div>
);

function UpdateProgress({ state }: { state: UpdateStatus }) {
  const isShown = state.status === 'downloading';
  return (
    <div
      aria-hidden={!isShown}
      className={cn(
        'grid transition-[grid-template-rows,opacity] duration-200',
        isShown ? 'grid-rows-[1fr]' : 'grid-rows-[0fr] opacity-0',
      )}
    >
      <div className="overflow-hidden">
        <div className="pt-3">
          <ProgressBar
            label="Update download"
            // Show a full bar while it disappears.
            percent={state.status === 'downloaded' ? 100 : downloadPercent(state)}
          />
        </div>
      </div>
    </div>
  );
}

export const UpdatesSectionHeader = plainHeader('Updates', 'Check for and install application updates.');

export function UpdatesSectionPanel() {
  const { state, installFailure } = useUpdateStore();
  const { autoDownload, setAutoDownload, appVersion, loaded } = useUpdateSettings();
  const [moveState, setMoveState] = useState<MoveState>('idle');
  const failure = state.status === 'error' ? state : installFailure;
  const pendingVersion = resolvePendingVersion(state);

  async function move(): Promise<void> {
    setMoveState('moving');
    setMoveState(await moveApplication());
  }
  const moving = { moveState, onMove: () => void move() };

  return (
    <>
      <SettingsCard>
        <div className="flex flex-col gap-x-6 gap-y-3 @md:flex-row @md:items-start @md:justify-between">
          <div className="min-w-0">
            <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
              <h3 className="font-semibold">Application Updates</h3>
              <StatusBadge status={state.status} installFailed={failure?.reason === 'installFailed'} />
            </div>
            <Hint>Check for and install the latest version of {APP_NAME}.</Hint>
          </div>
          <UpdateHeaderActions autoDownload={autoDownload} {...moving} />
        </div>
        {/* Reserves its space, so that nothing moves when the version appears. */}
        <p className={cn('mt-3 min-h-5', pendingVersion && 'text-muted-foreground')}>
          {appVersion && `Current version: ${appVersion}`}
          {appVersion && pendingVersion && (
            <>
              {' → '}
              <span className="text-foreground">{pendingVersion}</span>
            </>
          )}
        </p>
        {failure && <UpdateErrorSection failure={failure} {...moving} />}
        <UpdateProgress state={state} />
      </SettingsCard>
      <SettingsCard className="p-0">
        <CheckboxRow
          label="Automatically download updates"
          description="When enabled, updates are downloaded automatically when available. You will still be prompted to install them."
          checked={autoDownload}
          onCheckedChange={(checked) => void setAutoDownload(checked)}
          disabled={!loaded}
          className="w-full p-4"
        />
      </SettingsCard>
    </>
  );
}
