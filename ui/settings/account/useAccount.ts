// Loads the user's profile and organization whenever the user is signed in. Whatever can't be loaded, for example
// without a network, is requested again when the window receives the focus.
import { useEffect, useState } from 'react';
import type { AuthStatus } from '@/shared/acp/results';
import { ipc } from '@/ui/foundation/ipc';

function useSignedInRead<Value>(status: AuthStatus, read: () => Promise<Value | undefined>) {
  const [answer, setAnswer] = useState<{ value?: Value }>();
  useEffect(() => {
    if (status !== 'authenticated') return;
    let gone = false;
    let known = false;
    async function refresh(): Promise<void> {
      if (known) return;
      // If this fails, the card says that the value is unknown.
      const value = await read().catch(() => undefined);
      if (gone || known) return;
      known = value !== undefined;
      setAnswer({ value });
    }
    const onFocus = () => void refresh();
    window.addEventListener('focus', onFocus);
    onFocus();
    return () => {
      gone = true;
      window.removeEventListener('focus', onFocus);
      setAnswer(undefined);
    };
  }, [status, read]);
  return answer;
}

const readProfile = () => ipc.getUserProfile();
const readOrganization = () => ipc.getCurrentOrganization();

export function useAccountIdentity(status: AuthStatus) {
  const answer = useSignedInRead(status, readProfile);
  return { identity: answer?.value, resolved: answer !== undefined };
}

export function useOrganization(status: AuthStatus) {
  const answer = useSignedInRead(status, readOrganization);
  return { organization: answer?.value, resolved: answer !== undefined };
}
