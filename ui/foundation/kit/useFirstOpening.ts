// For what is loaded when it is first opened, and then stays mounted.
import { useDeferredValue, useState } from 'react';

/** True from the first opening on. */
export function useFirstOpening(open: boolean): boolean {
  const [wanted, setWanted] = useState(open);
  if (open && !wanted) setWanted(true);
  // Deferred, it shows as soon as it is loaded; after a fallback, even an empty one, React would wait 300 ms.
  return useDeferredValue(wanted);
}
