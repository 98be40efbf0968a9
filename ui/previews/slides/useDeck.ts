// The deck in a file's bytes, open for as long as they are the file's.
import { useEffect, useState } from 'react';
import type { Deck } from './slideViewers';

/** The renderer is large, and not every deck gets as far as to need it. */
const openDeck = async (base64: string): Promise<Deck> => (await import('./slideViewers')).openDeck(base64);

/** Null when it cannot be opened, undefined until that is known. */
export function useDeck(base64: string | null): Deck | null | undefined {
  const [opened, setOpened] = useState<{ base64: string; deck: Deck | null }>();
  useEffect(() => {
    if (!base64) return;
    let isCurrent = true;
    const opening = openDeck(base64).catch(() => null);
    void opening.then((deck) => {
      if (isCurrent) setOpened({ base64, deck });
    });
    return () => {
      isCurrent = false;
      // The same bytes may come back.
      setOpened(undefined);
      void opening.then((deck) => deck?.destroy());
    };
  }, [base64]);
  return opened?.base64 === base64 ? opened?.deck : undefined;
}
