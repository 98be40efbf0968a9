// The frame of a conversation: the scroller that follows its end, the overlays, and the footer below it.
import { ArrowDown } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { CHAT_SCROLLER_ATTR } from '@/shared/constants/app';
import { GUTTERED_COLUMN_CLASS } from '@/ui/composer/column';
import { cn } from '@/ui/foundation/kit/cn';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { ThinkingBar } from './ThinkingBar';
import { TimelineFade } from './TimelineFade';
import { useStickyScroll, type ScrollControls, type StickyScrollOptions } from './useStickyScroll';

export interface AgentConversationLayoutProps extends Omit<
  StickyScrollOptions,
  'awaitingResponse' | 'onOverflowChange'
> {
  children: ReactNode;
  awaitingResponse?: boolean;
  /** Replaces the line that says what the agent is doing. */
  notice?: ReactNode;
  footer?: ReactNode;
  /** Renders the overlay above the conversation, which can scroll the conversation with these controls. */
  renderOverlay?: (controls: ScrollControls) => ReactNode;
}

export function AgentConversationLayout(props: AgentConversationLayoutProps) {
  const { children, deps, resetKey, awaitingResponse = false, smoothFollow } = props;
  const { notice, footer, renderOverlay } = props;
  const [overflows, setOverflows] = useState(false);
  const { ref, ...controls } = useStickyScroll({
    deps: [...deps, overflows],
    resetKey,
    awaitingResponse,
    smoothFollow,
    onOverflowChange: setOverflows,
  });

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <div
        {...USER_CONTENT}
        // In a low window, a request below the conversation may need all of its height.
        className="relative min-h-[20vh] flex-1 overflow-clip low:has-[+*_[data-request]]:min-h-0"
      >
        <div
          ref={ref}
          {...{ [CHAT_SCROLLER_ATTR]: 'true' }}
          tabIndex={0}
          role="region"
          aria-label="Conversation"
          className={cn(
            'peer h-full overflow-x-hidden overflow-y-auto px-1.5 outline-none [scrollbar-gutter:stable_both-edges]',
            // What the browser scrolls to must not be covered by the faded edges, nor by the line about the agent's work.
            'scroll-pt-4',
            smoothFollow ? 'scroll-pb-12' : 'scroll-pb-4',
            // While the user drags a selection, the browser scrolls to its end with each move. A pinned prompt can never
            // get clear of the padding, so the whole conversation would scroll past.
            'active:scroll-p-0!',
          )}
        >
          <div>{children}</div>
          <div className="pointer-events-none sticky bottom-0 mx-auto max-w-3xl">
            {notice || <ThinkingBar hideMode={overflows ? 'visibility' : 'display'} />}
          </div>
        </div>
        <TimelineFade direction="down" className="absolute inset-x-2.5 top-0" />
        <TimelineFade direction="up" className="absolute inset-x-2.5 bottom-0" />
        {/* The focus ring, drawn above the faded edges. */}
        <div
          aria-hidden
          className="pointer-events-none absolute inset-px hidden rounded-md border-2 border-accent peer-focus-visible:block"
        />
        {/* The browser ignores the wheel over these, because they aren't in the scroller. If they were, the conversation
            would move whenever one of them received the focus. */}
        <div className="contents" onWheel={controls.turnWheel}>
          {renderOverlay?.(controls)}
          {controls.showJumpToBottom && (
            <div className="pointer-events-none absolute inset-x-4 bottom-4 mx-auto flex max-w-3xl justify-end">
              <button
                type="button"
                aria-label="Scroll to bottom"
                onClick={controls.scrollToBottom}
                className="pointer-events-auto grid size-8 animate-fade-in place-items-center rounded-full border bg-raised text-muted-foreground shadow-lg transition-colors hover:text-foreground"
              >
                <ArrowDown />
              </button>
            </div>
          )}
        </div>
      </div>
      {footer && <div className={`min-h-0 ${GUTTERED_COLUMN_CLASS}`}>{footer}</div>}
    </div>
  );
}
