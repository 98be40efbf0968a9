// The cards between a conversation and its composer. The first ones are the requests of its agent and of all subagents.
import { createContext, use, type ReactNode } from 'react';
import { create } from 'zustand';
import { cn } from '@/ui/foundation/kit/cn';
import { movesButtons } from '@/ui/foundation/kit/SettlingButtons';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';

/**
 * The list of requests. Its lower end has a fixed place, so each new card appears above the others and doesn't move
 * them. In a low window, where not even one card may fit, the oldest is at the top and starts with what it is about.
 * The Tab key and screen readers follow the order on the screen.
 */
export const REQUESTS_CLASS = 'flex flex-col-reverse low:flex-col [reading-flow:flex-visual]';

/** Whether another conversation covers this one, and shows the requests instead. */
export const IsCovered = createContext(false);

/** The element in which the conversation on screen shows the requests of subagents, if there is a conversation. */
export const useRequestsPlace = create<HTMLElement | null>(() => null);
const setPlace = (element: HTMLElement | null) => useRequestsPlace.setState(element, true);

interface ComposerCardsProps {
  /** The requests of the conversation's own agent. */
  requests?: ReactNode;
  children: ReactNode;
}

export const ComposerCards = ({ requests, children }: ComposerCardsProps) => (
  // In a low window, these cards scroll, so that the composer stays visible. The padding at the sides keeps their
  // shadows from being cut off.
  <div
    {...USER_CONTENT}
    className={cn('-mx-4 min-h-0 shrink-1000 overflow-y-auto px-4 [scrollbar-width:none]', REQUESTS_CLASS)}
  >
    <div ref={movesButtons} className="shrink-0 *:mb-2">
      <div className={cn('gap-2 not-has-[section]:hidden', REQUESTS_CLASS)}>
        {requests}
        {!use(IsCovered) && <div ref={setPlace} className="contents" />}
      </div>
      {children}
    </div>
  </div>
);
