// Whose account it is, and for which organization: read once for each time that the user is seen signed in. What could
// not be read, as without a network, is read anew when the user comes back to the window.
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
      // Without an answer the card says that it doesn't know.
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
