// The lines that the code view of a file should scroll to and highlight.
import { useCallback } from 'react';
import { revealKey, useFileRevealStore } from '@/ui/foundation/panel/fileRevealStore';
import { detectLanguage } from '../editor/languages';

/** A request waits until it can be shown. If the file isn't code, it is never shown. */
export function useFileReveal(sessionId: string, filePath: string, canShow: boolean) {
  const pending = useFileRevealStore((state) => state.pending[revealKey(sessionId, filePath)]);
  const consumeReveal = useCallback(
    () => void useFileRevealStore.getState().consume(sessionId, filePath),
    [sessionId, filePath],
  );
  const shown = canShow && detectLanguage(filePath) !== 'plaintext' ? pending : undefined;
  return { revealRange: shown?.range, revealNonce: shown?.nonce, consumeReveal };
}
