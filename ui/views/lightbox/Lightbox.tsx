// The lightbox's place in the application. Its dialog is loaded when it is first opened.
import { lazy, Suspense, useState } from 'react';
import { useLightboxStore } from '@/ui/foundation/stores/lightboxStore';

const LightboxDialog = lazy(() =>
  import('./LightboxDialog').then(({ LightboxDialog: component }) => ({ default: component })),
);

export function Lightbox() {
  const session = useLightboxStore((state) => state.session);
  // The last one stays drawn while the dialog fades out.
  const [shown, setShown] = useState(session);
  if (session && session !== shown) setShown(session);
  return <Suspense>{shown && <LightboxDialog session={shown} open={session !== null} />}</Suspense>;
}
