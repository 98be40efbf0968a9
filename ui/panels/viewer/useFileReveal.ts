// The lines that a file was asked to show, for the code view.
import { useCallback } from 'react';
import { revealKey, useFileRevealStore } from '@/ui/foundation/panel/fileRevealStore';
import type { RendererId } from '@/ui/components/workspace/fileKinds';
import { detectLanguage } from '../editor/languages';

/** A request that cannot be shown yet stays. */
export function useFileReveal(sessionId: string, filePath: string, renderer: RendererId) {
  const pending = useFileRevealStore((state) => state.pending[revealKey(sessionId, filePath)]);
  const consumeReveal = useCallback(
    () => void useFileRevealStore.getState().consume(sessionId, filePath),
    [sessionId, filePath],
  );
  const isShown = renderer !== 'markdown' && detectLanguage(filePath) !== 'plaintext';
  return {
    revealRange: isShown ? pending?.range : undefined,
    revealNonce: isShown ? pending?.nonce : undefined,
    consumeReveal,
  };
}
