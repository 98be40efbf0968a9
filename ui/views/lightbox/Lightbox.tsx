// Mounts the lightbox, whose dialog is loaded when it is first opened.
import { lazy, Suspense, useState } from 'react';
import { useLightboxStore } from '@/ui/foundation/stores/lightboxStore';

const LightboxDialog = lazy(() =>
  import('./LightboxDialog').then(({ LightboxDialog: component }) => ({ default: component })),
);

export function Lightbox() {
  const session = useLightboxStore((state) => state.session);
  // Keep showing the last image while the dialog fades out.
  const [shown, setShown] = useState(session);
  if (session && session !== shown) setShown(session);
  return <Suspense>{shown && <LightboxDialog session={shown} open={session !== null} />}</Suspense>;
}
