// Which prompts have their part of the conversation on the screen. The browser says it by itself when that changes, and
// leaves out what it has not laid out: nothing is ever measured for it, neither while the user scrolls nor while a reply
// streams.
import { create } from 'zustand';
import { PROMPT_ANCHOR_ATTR } from '@/shared/constants/app';

/** By the ids of their messages. */
export const usePromptsInSight = create<ReadonlySet<string>>(() => new Set());

const idOf = (block: Element) => block.getAttribute(PROMPT_ANCHOR_ATTR)!;

function note(changes: readonly { target: Element; isIntersecting: boolean }[]): void {
  const before = usePromptsInSight.getState();
  const inSight = new Set(before);
  for (const { target, isIntersecting } of changes) {
    if (isIntersecting) inSight.add(idOf(target));
    else inSight.delete(idOf(target));
  }
  const isSame = inSight.size === before.size && [...inSight].every((id) => before.has(id));
  if (!isSame) usePromptsInSight.setState(inSight, true);
}

let observer: IntersectionObserver | undefined;

/** The `ref` of the part that a prompt begins. */
export function watchPrompt(block: HTMLElement | null): (() => void) | undefined {
  if (!block) return undefined;
  observer ??= new IntersectionObserver(note);
  observer.observe(block);
  return () => {
    observer?.unobserve(block);
    note([{ target: block, isIntersecting: false }]);
  };
}
