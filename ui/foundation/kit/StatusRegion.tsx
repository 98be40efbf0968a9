// Tells screen readers about changes that other users see on screen. The region is always in the page, because many
// screen readers only read text that is added to a region they already know.
import { useEffect, type AnimationEvent } from 'react';
import { createPortal } from 'react-dom';
import { create } from 'zustand';
import { USER_CONTENT } from '../telemetry/capture/testIds';
import { SpokenText } from './SpokenText';

interface Announcement {
  id: number;
  text: string;
}

/** A screen reader may take a moment to read the text, so the next announcement doesn't remove it. */
const KEPT_ANNOUNCEMENTS = 3;

const useAnnouncements = create<readonly Announcement[]>(() => []);

/** Announces an event once. Never use it for streaming text or running clocks. */
export function announce(text: string): void {
  const before = useAnnouncements.getState();
  const id = (before.at(-1)?.id ?? 0) + 1;
  useAnnouncements.setState([...before.slice(1 - KEPT_ANNOUNCEMENTS), { id, text }], true);
}

/** Announces the text when it appears, and whenever it changes. */
export function useAnnouncement(text: string | undefined): void {
  useEffect(() => {
    if (text) announce(text);
  }, [text]);
}

/**
 * For a notice that fades in after a delay and has usually been replaced by then. Use this as its `onAnimationStart`,
 * so that its first line is announced only if it becomes visible. Does nothing in the work panel, which reloads by
 * itself whenever the agent changes something.
 */
export function announceWhenSeen({ target, currentTarget }: AnimationEvent<HTMLElement>): void {
  if (target === currentTarget && !currentTarget.closest('aside')) announce(currentTarget.innerText.split('\n', 1)[0]!);
}

/** Rendered outside the page's root, because an open dialog makes the root inert. */
export const StatusRegion = () =>
  createPortal(
    <div role="status" aria-live="polite" aria-atomic={false} {...USER_CONTENT} className="fixed top-0">
      {useAnnouncements().map(({ id, text }) => (
        <SpokenText key={id}>{text}</SpokenText>
      ))}
    </div>,
    document.body,
  );
