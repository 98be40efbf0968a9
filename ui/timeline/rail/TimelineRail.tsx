// The rail of the conversation on screen: reads the prompts from the session, and finds their elements to scroll to.
import { memo, useCallback, useDeferredValue, useState } from 'react';
import { MESSAGE_ROW_ATTR, PROMPT_ANCHOR_ATTR } from '@/shared/constants/app';
import { useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { activeSession } from '@/ui/foundation/session/sessionRecord';
import { useActiveSession } from '../activeSession';
import { renderPagesAround } from '../layout/Pages';
import type { ScrollControls } from '../layout/useStickyScroll';
import { PromptRail } from './PromptRail';
import { type PromptEntry, promptReplyDetail, PromptTitles } from './promptTitles';

/** After a jump, the prompt is this far below the top of the view. */
const RAIL_JUMP_INSET_PX = 12;
const NO_PROMPTS: readonly PromptEntry[] = [];

/** Moves the focus to the prompt, so that screen readers read it and continue from there. */
function focusPrompt(part: Element): void {
  renderPagesAround(part);
  const prompt = part.querySelector<HTMLElement>(`[${MESSAGE_ROW_ATTR}]`);
  if (!prompt) return;
  // Messages aren't focusable by default.
  prompt.tabIndex = -1;
  prompt.focus({ preventScroll: true });
}

export const TimelineRail = memo(function TimelineRail({
  scroller,
  jumpTo,
}: Pick<ScrollControls, 'scroller' | 'jumpTo'>) {
  const store = useSessionStoreRef();
  const [titles] = useState(() => new PromptTitles());
  // Rendering hundreds of markers takes a while, so the conversation appears first. `Pages` defers the prompts that are
  // out of view in the same way, so they appear together with their markers. A marker without its prompt would do
  // nothing.
  const prompts = useDeferredValue(
    useActiveSession((session) => titles.of(session)),
    NO_PROMPTS,
  );

  const detailOf = useCallback(
    (promptId: string) => {
      const session = activeSession(store.getState());
      return session && promptReplyDetail(session, promptId);
    },
    [store],
  );
  const jump = useCallback(
    (promptId: string, isByKeyboard: boolean) => {
      const part = scroller?.querySelector(`[${PROMPT_ANCHOR_ATTR}="${CSS.escape(promptId)}"]`);
      if (!part) return;
      if (isByKeyboard) focusPrompt(part);
      jumpTo(part, RAIL_JUMP_INSET_PX);
    },
    [scroller, jumpTo],
  );
  return <PromptRail prompts={prompts} scroller={scroller} detailOf={detailOf} onJump={jump} />;
});
