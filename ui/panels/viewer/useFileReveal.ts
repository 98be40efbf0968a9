// The lines that the code view of a file should scroll to and highlight.
import { useCallback } from 'react';
import { revealKey, useFileRevealStore } from '@/ui/foundation/panel/fileRevealStore';

/** A request waits until it can be shown. */
export function useFileReveal(sessionId: string, filePath: string, canShow: boolean) {
  const pending = useFileRevealStore((state) => state.pending[revealKey(sessionId, filePath)]);
  const consumeReveal = useCallback(
    () => void useFileRevealStore.getState().consume(sessionId, filePath),
    [sessionId, filePath],
  );
  const shown = canShow ? pending : undefined;
  return { revealRange: shown?.range, revealNonce: shown?.nonce, consumeReveal };
}
