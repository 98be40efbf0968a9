// For content that is loaded when it is first opened and then stays mounted.
import { useDeferredValue, useState } from 'react';

/** Returns true from the first opening on. */
export function useFirstOpening(open: boolean): boolean {
  const [wanted, setWanted] = useState(open);
  if (open && !wanted) setWanted(true);
  // A deferred value shows the content as soon as it has loaded. After a fallback, even an empty one, React would wait
  // 300 ms.
  return useDeferredValue(wanted);
}
