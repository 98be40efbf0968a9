// The "Account" section: shows who is signed in, and lets the user sign in and log out.
import { useState } from 'react';
import type { AuthStatus } from '@/shared/acp/results';
import { APP_NAME } from '@/shared/constants/app';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { useAuthStore } from '@/ui/foundation/stores/authStore';
import { Hint, plainHeader } from '../layout';
import { LogoutDialog } from './LogoutDialog';
import { useAccountIdentity, useOrganization } from './useAccount';
import { useAuthStatus } from './useAuthStatus';

const STATUS_TEXT: Record<AuthStatus, string> = {
  authenticated: 'Logged in',
  unauthenticated: 'Logged out',
  unknown: 'Unknown',
};

const SHARED_SIGNIN = `${APP_NAME}, the Vexel command-line agent and the editor extension share one sign-in.`;

const STATUS_HINT: Record<AuthStatus, string> = {
  authenticated: SHARED_SIGNIN,
  unauthenticated: `Log in to use Vexel. ${SHARED_SIGNIN}`,
  unknown: 'We could not confirm your sign-in. Sign in again to restore Vexel.',
};

/** Reserves the space for the text while there is none. */
const Cell = ({ caption, text }: { caption?: string; text: string | undefined }) => (
  <div className="flex min-h-9 min-w-0 flex-col justify-center @md:flex-1">
    {caption && <Hint>{caption}</Hint>}
    {text === undefined ? (
      <span className="my-1 h-3 w-32 max-w-full animate-pulse rounded-full bg-selected" />
    ) : (
      <p title={text} className="truncate font-medium">
        {text}
      </p>
    )}
  </div>
);

export const AccountSectionHeader = plainHeader('Account', 'Manage your Vexel sign-in.');

export function AccountSectionPanel() {
  const { status, answered, refresh, loggingOut, logoutError, clearLogoutError, logout } = useAuthStatus();
  const { identity, resolved: identityResolved } = useAccountIdentity(status);
  const { organization, resolved: organizationResolved } = useOrganization(status);
  const requestSignIn = useAuthStore((state) => state.requestSignIn);
  const [confirming, setConfirming] = useState(false);
  const signedIn = status === 'authenticated';
  // The first answer usually takes a few milliseconds. Delay the fade-in, so that "Unknown" doesn't flash until then.
  const fadeInLate = !answered && '*:animate-fade-in-late';

  function confirmLogout() {
    clearLogoutError();
    setConfirming(true);
  }

  function signIn() {
    requestSignIn();
    // If the user is signed in after all, no sign-in appears. This then shows the account.
    void refresh();
  }

  return (
    <>
      <SettingsCard className={cn('flex flex-col gap-x-6 gap-y-3 @md:flex-row @md:items-center', fadeInLate)}>
        {signedIn && (identity || !identityResolved) ? (
          <Cell caption="Username" text={identity?.email} />
        ) : (
          <Cell text={STATUS_TEXT[status]} />
        )}
        {signedIn && (
          <Cell
            caption="Organization"
            text={organizationResolved ? showInvisibleCharacters(organization?.name ?? '—') : undefined}
          />
        )}
        <Button variant="outline" disabled={loggingOut} onClick={signedIn ? confirmLogout : signIn}>
          {signedIn ? 'Log out' : 'Sign in'}
        </Button>
      </SettingsCard>
      <div className={cn('px-px', fadeInLate)}>
        <Hint>{STATUS_HINT[status]}</Hint>
      </div>
      <LogoutDialog
        open={confirming}
        loggingOut={loggingOut}
        error={logoutError}
        onConfirm={() => void logout().then((succeeded) => succeeded && setConfirming(false))}
        onClose={() => setConfirming(false)}
      />
    </>
  );
}
