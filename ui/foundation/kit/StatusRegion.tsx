// Tells the users of screen readers what others see happen. The region is always in the page, because many screen readers
// speak only what is added to a region that they already know.
import { useEffect, type AnimationEvent } from 'react';
import { createPortal } from 'react-dom';
import { create } from 'zustand';
import { USER_CONTENT } from '../telemetry/capture/testIds';
import { SpokenText } from './SpokenText';

interface Announcement {
  id: number;
  text: string;
}

/** A screen reader may take a moment to fetch a text, so the next announcement does not remove it. */
const KEPT_ANNOUNCEMENTS = 3;

const useAnnouncements = create<readonly Announcement[]>(() => []);

/** Says something that has happened, once. Text that streams and running clocks never go here. */
export function announce(text: string): void {
  const before = useAnnouncements.getState();
  const id = (before.at(-1)?.id ?? 0) + 1;
  useAnnouncements.setState([...before.slice(1 - KEPT_ANNOUNCEMENTS), { id, text }], true);
}

/** Announces a text when it comes, and every text that replaces it. */
export function useAnnouncement(text: string | undefined): void {
  useEffect(() => {
    if (text) announce(text);
  }, [text]);
}

/**
 * As the `onAnimationStart` of what fades in late, because it is mostly gone by then: announces its first line if it is
 * seen at all. Not in the work panel, which loads by itself whatever the agent changes.
 */
export function announceWhenSeen({ target, currentTarget }: AnimationEvent<HTMLElement>): void {
  if (target === currentTarget && !currentTarget.closest('aside')) announce(currentTarget.innerText.split('\n', 1)[0]!);
}

/** Beside the page's root, which an open dialog hides from screen readers. */
export const StatusRegion = () =>
  createPortal(
    <div role="status" aria-live="polite" aria-atomic={false} {...USER_CONTENT} className="fixed top-0">
      {useAnnouncements().map(({ id, text }) => (
        <SpokenText key={id}>{text}</SpokenText>
      ))}
    </div>,
    document.body,
  );
