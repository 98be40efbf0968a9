// Says why the last turn of the session on screen failed, until the user dismisses it or sends again.
import type { ReactNode } from 'react';

export function TurnErrorPopup(): ReactNode {
  return null;
}
