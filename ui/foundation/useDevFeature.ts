// Features in development. They are on in automated runs, and for the staff accounts listed for each feature.
import { useEffect, useState } from 'react';
import { DEV_FEATURE_EMAILS } from '@/shared/constants/build';
import { isDevBuild } from './devBuild';
import { ipc } from './ipc';
import { useAuthStore } from './stores/authStore';

type DevFeature = keyof typeof DEV_FEATURE_EMAILS;

const isDevFeatureEmail = (feature: DevFeature, email: string): boolean =>
  DEV_FEATURE_EMAILS[feature].includes(email.trim().toLowerCase());

/** Off while the account is being read, which happens again whenever the window gains focus. */
export function useDevFeature(feature: DevFeature): boolean {
  const status = useAuthStore((state) => state.status);
  const [email, setEmail] = useState<string>();

  useEffect(() => {
    if (isDevBuild || status === 'unauthenticated') return;
    let latestRead = 0;
    const forget = () => {
      setEmail(undefined);
      return ++latestRead;
    };
    const read = async () => {
      const ownRead = forget();
      // If the account can't be read, the feature stays off.
      const profile = await ipc.getUserProfile().catch(() => undefined);
      if (ownRead === latestRead) setEmail(profile?.email);
    };
    void read();
    window.addEventListener('focus', read);
    return () => {
      forget();
      window.removeEventListener('focus', read);
    };
  }, [status]);

  return isDevBuild || (status !== 'unauthenticated' && !!email && isDevFeatureEmail(feature, email));
}
