// Opens the deck in a file's bytes, and closes it when the bytes change.
import { useEffect, useState } from 'react';
import type { Deck } from './slideViewers';

/** Loaded on demand, because the renderer is large and not every deck needs it. */
const openDeck = async (base64: string): Promise<Deck> => (await import('./slideViewers')).openDeck(base64);

/** Returns null if the deck can't be opened, and undefined until that is known. */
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
      // Forget the deck, because the same bytes may return later.
      setOpened(undefined);
      void opening.then((deck) => deck?.destroy());
    };
  }, [base64]);
  return opened?.base64 === base64 ? opened?.deck : undefined;
}
