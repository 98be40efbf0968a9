// Keeps the rows of a sidebar in place while the user points at them.
import { type PointerEvent, useEffect, useMemo, useState } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';

/**
 * When a prompt is sent, its session moves to the top. While the pointer is over the list, this waits for the user's
 * next key. Otherwise, they could click the neighbour of the row that they point at, and write their next prompt there.
 */
export function useSteadyOrder(sessions: readonly SessionMeta[]) {
  const [before = sessions, setBefore] = useState<readonly SessionMeta[]>();
  useEffect(() => {
    const update = () => setBefore((held) => held && sessions);
    window.addEventListener('keydown', update, true);
    return () => window.removeEventListener('keydown', update, true);
  }, [sessions]);
  const rows = useMemo(() => {
    if (before === sessions) return sessions;
    const times = new Map(before.map(({ id, lastUserPromptAt }) => [id, { lastUserPromptAt }]));
    const dated = sessions.map((session) => ({ ...session, ...times.get(session.id), session }));
    return sortSessionsPinnedFirst(dated).map(({ session }) => session);
  }, [before, sessions]);
  const onPointerEnter = ({ currentTarget }: PointerEvent) => {
    setBefore(sessions);
    // React's own event is missing if the row under the pointer has disappeared.
    currentTarget.addEventListener('pointerleave', () => setBefore(undefined), { once: true });
  };
  return [rows, { onPointerEnter }] as const;
}
