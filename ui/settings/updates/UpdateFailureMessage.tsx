// Explains why an update failed and what the user can do about it, for the settings and for the notice.
import type { MouseEvent, MouseEventHandler } from 'react';
import { APP_NAME } from '@/shared/constants/app';
import { TAVRIN_PAGE_URL } from '@/shared/constants/build';
import type { UpdateFailureReason } from '@/shared/types/updates';
import { ipc } from '@/ui/foundation/ipc';
import { Button } from '@/ui/foundation/kit/Button';
import { osPlatform } from '@/ui/foundation/kit/shellActions';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import type { MoveState } from './moveApplication';

const PAGE_ADDRESS = TAVRIN_PAGE_URL.replace(/^https?:\/\//, '');

interface CtaButtonProps {
  label: string;
  onClick: MouseEventHandler<HTMLButtonElement>;
  busy?: boolean;
}

export const CtaButton = ({ label, onClick, busy = false }: CtaButtonProps) => (
  <Button size="sm" busy={busy} onClick={onClick} className="w-full">
    {busy && <Spinner />}
    {label}
  </Button>
);

function TavrinDownloadLink() {
  function open(event: MouseEvent) {
    event.preventDefault();
    // If the address can't be opened, the user can still read it in the link.
    ipc.openUrl(TAVRIN_PAGE_URL).catch(() => {});
  }
  return (
    <a href={TAVRIN_PAGE_URL} onClick={open} className="underline underline-offset-2">
      {PAGE_ADDRESS}
    </a>
  );
}

/** Explains why the application could not be moved. */
export function MoveOutcome({ state }: { state: MoveState }) {
  if (state !== 'conflict' && state !== 'failed') return null;
  return (
    <p role="alert" className="text-destructive">
      {state === 'conflict'
        ? `A copy of ${APP_NAME} is already in your Applications folder. Remove it (or ask IT to) and try again.`
        : `The move failed. You can download the latest release from ${PAGE_ADDRESS} instead.`}
    </p>
  );
}

function failureText(reason: UpdateFailureReason, version: string | undefined): string {
  switch (reason) {
    case 'readOnlyVolume':
      return `${APP_NAME} is running from a read-only location. Move it to ${osPlatform() === 'mac' ? 'the Applications folder' : 'a folder that you can write to'} and restart to receive updates. Or download the latest release from`;
    case 'authorizationDenied':
      return `macOS denied the administrator permission ${APP_NAME} needs to install updates in its current folder, so updating here will keep failing. Move ${APP_NAME} to your personal Applications folder to keep receiving updates.`;
    case 'authorizationFailed':
      return `macOS needs an administrator password to install ${APP_NAME} updates, but the request didn't go through. Try again and enter your password when macOS asks for it, or download the latest release from`;
    case 'network':
      return 'Couldn’t reach the update server — the machine may be offline, or a VPN, proxy, or firewall could be blocking the connection. Try again once the network path is open, or download the latest release from';
    case 'diskFull':
      return 'There isn’t enough disk space for the update. Free up some space and try again, or download the latest release from';
    case 'installFailed':
      return `The downloaded update${version ? ` v${version}` : ''} did not install — the app is still on the older version. Try again later or download the latest release from`;
    case 'generic':
      return 'Please try again later or download the latest release from';
  }
}

interface UpdateFailureMessageProps {
  reason?: UpdateFailureReason;
  version?: string;
  onMove?: () => void;
  moveState?: MoveState;
}

export function UpdateFailureMessage({
  reason = 'generic',
  version,
  onMove,
  moveState = 'idle',
}: UpdateFailureMessageProps) {
  const text = failureText(reason, version);
  if (reason !== 'authorizationDenied') {
    return (
      <p>
        {text} <TavrinDownloadLink />
      </p>
    );
  }
  const moving = moveState === 'moving';
  return (
    <div className="flex flex-col gap-2">
      <p>{text}</p>
      {onMove && (
        <CtaButton label={moving ? 'Moving…' : 'Move to my Applications folder'} busy={moving} onClick={onMove} />
      )}
      <MoveOutcome state={moveState} />
      <p className="text-muted-foreground">Your IT team can remove the old copy from /Applications afterwards.</p>
    </div>
  );
}
