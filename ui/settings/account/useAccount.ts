// Whose account it is, and for which organization: read once for each time that the user is seen signed in.
import { useEffect, useState } from 'react';
import type { AuthStatus } from '@/shared/acp/results';
import { ipc } from '@/ui/foundation/ipc';

function useSignedInRead<Value>(status: AuthStatus, read: () => Promise<Value | undefined>) {
  const [answer, setAnswer] = useState<{ value?: Value }>();
  useEffect(() => {
    if (status !== 'authenticated') return;
    let gone = false;
    read().then(
      (value) => !gone && setAnswer({ value }),
      // The card says that it doesn't know.
      () => !gone && setAnswer({}),
    );
    return () => {
      gone = true;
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
