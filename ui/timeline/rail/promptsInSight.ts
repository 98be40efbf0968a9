// Tracks which prompts have their part of the conversation in view. The browser reports changes by itself and ignores
// parts that it has not laid out, so neither scrolling nor streaming causes any measurements.
import { create } from 'zustand';
import { PROMPT_ANCHOR_ATTR } from '@/shared/constants/app';

/** The ids of the prompts' messages. */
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

/** The `ref` of a block that begins with a prompt. */
export function watchPrompt(block: HTMLElement | null): (() => void) | undefined {
  if (!block) return undefined;
  observer ??= new IntersectionObserver(note);
  observer.observe(block);
  return () => {
    observer?.unobserve(block);
    note([{ target: block, isIntersecting: false }]);
  };
}
