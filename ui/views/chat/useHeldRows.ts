// Keeps the rows of a list in place while the user points at them.
import { type PointerEvent, useEffect, useMemo, useState } from 'react';
import type { SessionMeta } from '@/shared/types/session';

/**
 * Deleting a chat asks no question and can take seconds. So that a second click can't delete the next chat, a deleted
 * one leaves a gap until the pointer leaves the list or the user presses a key. New chats appear only then, too.
 */
export function useHeldRows(chats: readonly SessionMeta[]) {
  const [held, setHeld] = useState<readonly string[]>();
  // The list has disappeared, so it won't report that the pointer leaves it.
  if (held && chats.length === 0) setHeld(undefined);
  useEffect(() => {
    const release = () => setHeld(undefined);
    window.addEventListener('keydown', release, true);
    return () => window.removeEventListener('keydown', release, true);
  }, []);
  const current = useMemo(() => chats.map(({ id }) => id), [chats]);
  const ids = held ?? current;
  const rows = useMemo(() => {
    const known = new Map(chats.map((chat) => [chat.id, chat]));
    return ids.map((id) => known.get(id));
  }, [chats, ids]);
  const onPointerMove = ({ currentTarget }: PointerEvent) => {
    if (held) return;
    setHeld(current);
    // React's own event is missing if the row under the pointer has disappeared.
    currentTarget.addEventListener('pointerleave', () => setHeld(undefined), { once: true });
  };
  return { ids, rows, onPointerMove };
}
