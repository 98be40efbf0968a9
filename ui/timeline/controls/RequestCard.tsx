// A request card and its content: the name of the subagent that is asking, a header that collapses the card, and the
// body.
import { useCallback, useEffect, useId, useState, type ComponentProps, type ReactNode } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { cn } from '@/ui/foundation/kit/cn';
import { focusConversation, focusGroup } from '@/ui/foundation/kit/returnFocus';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { wasPressedIn } from '@/ui/foundation/kit/strayPresses';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { useSessionEntry } from '@/ui/foundation/stores/sessionDataStore';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { AnimatedCollapse } from './AnimatedCollapse';
import { FoldChevron } from './FoldChevron';

let arrivals = 0;

let isFocusPassedOn = false;
/** Whether the user has just answered a request with the keyboard. The focus is then about to move to the next one. */
export const isNextRequestAwaited = (): boolean => isFocusPassedOn;

/** Focuses the answer to the request that has waited longest. */
function focusNextRequest(): void {
  isFocusPassedOn = false;
  const cards = [...document.querySelectorAll<HTMLElement>('[data-request]')];
  if (cards.some((card) => card.contains(document.activeElement))) return;
  const next = cards.sort((a, b) => Number(a.style.order) - Number(b.style.order))[0];
  const answer = next?.querySelector<HTMLElement>('textarea, [role="group"]');
  if (answer?.matches('textarea')) answer.focus();
  // No single button, because a space that belongs to a message must not allow anything.
  else if (answer) focusGroup(answer);
  // A collapsed request can't receive the focus.
  if (document.activeElement === document.body) focusConversation();
}

/** React calls the returned function just before the card disappears, and shows the next one immediately after that. */
const passFocusOn = (card: HTMLElement) => () => {
  if (!wasPressedIn(card)) return;
  isFocusPassedOn = true;
  queueMicrotask(focusNextRequest);
};

/** The cards are arranged in the order in which they appeared, whichever agent they are from. */
export function RequestCard({ className, ...props }: ComponentProps<'section'>) {
  const [order] = useState(() => (arrivals += 1));
  return (
    <section
      ref={passFocusOn}
      data-request
      style={{ order }}
      className={cn('shrink-0 animate-rise-in rounded-xl border bg-surface shadow-md', className)}
      {...props}
    />
  );
}

/**
 * Returns the `ref` for the beginning of a card, and whether it has been on screen. If only the end of a card is
 * visible, the user can't know what the answers refer to.
 */
function useSeen() {
  const [isSeen, setSeen] = useState(false);
  const ref = useCallback((element: HTMLSpanElement) => {
    const views = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setSeen(true),
      { threshold: 1 },
    );
    views.observe(element);
    return () => views.disconnect();
  }, []);
  return [ref, isSeen] as const;
}

interface RequestContentProps {
  sessionId: string;
  subagentSessionId?: string;
  /** Follows "Collapse" or "Expand" in the header's accessible name. */
  name: string;
  /** Announced by screen readers when the card appears. */
  announcement: string;
  heading: ReactNode;
  children: ReactNode;
}

export function RequestContent(props: RequestContentProps) {
  const { sessionId, subagentSessionId, name, announcement, heading, children } = props;
  const [open, setOpen] = useState(true);
  const bodyId = useId();
  const [beginning, isSeen] = useSeen();
  const spoken = subagentSessionId ? `Subagent: ${announcement}` : announcement;
  useEffect(() => {
    // If one of the card's fields has received the focus, screen readers read the card anyway.
    if (!document.getElementById(bodyId)?.contains(document.activeElement)) announce(spoken);
  }, [bodyId, spoken]);
  return (
    <>
      {subagentSessionId && <ChildLine parentId={sessionId} childId={subagentSessionId} />}
      <button
        type="button"
        aria-expanded={open}
        aria-controls={open ? bodyId : undefined}
        aria-label={`${open ? 'Collapse' : 'Expand'} ${name}`}
        onClick={() => setOpen(!open)}
        className="group flex w-full items-start gap-2 rounded-sm px-1 text-left text-sm [&>svg]:mt-0.5"
      >
        <span ref={beginning} aria-hidden className="mt-1.75 size-1.5 shrink-0 rounded-full bg-attention" />
        {heading}
        <FoldChevron open={open} />
      </button>
      <AnimatedCollapse open={open} keepMounted id={bodyId}>
        <div data-settling={isSeen ? undefined : ''}>{children}</div>
      </AnimatedCollapse>
    </>
  );
}

/** Names the subagent and, unless it is on screen, the conversation that the subagent belongs to. */
function ChildLine({ parentId, childId }: { parentId: string; childId: string }) {
  const title = useSubagentStore(({ parents }) => parents[parentId]?.children[childId]?.association.title);
  const isOnScreen = useSessionStore(({ activeSessionId }) => activeSessionId === parentId);
  const parentTitle = useSessionEntry(parentId)?.title;
  return (
    <div className="mb-1 flex px-1 text-xs text-muted-foreground">
      <span className="truncate">{`Child: ${showInvisibleCharacters(title || childId)}`}</span>
      {!isOnScreen && parentTitle && (
        <span className="max-w-1/2 shrink-0 truncate whitespace-pre">{` · ${showInvisibleCharacters(parentTitle)}`}</span>
      )}
    </div>
  );
}
