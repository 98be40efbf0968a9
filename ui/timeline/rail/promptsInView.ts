// Tracks which prompts have their part of the conversation in view. The browser reports changes by itself and ignores
// parts that it has not laid out, so neither scrolling nor streaming causes any measurements.
import { create } from 'zustand';
import { PROMPT_ANCHOR_ATTR } from '@/shared/constants/app';

/** The ids of the prompts' messages. */
export const usePromptsInView = create<ReadonlySet<string>>(() => new Set());

const idOf = (block: Element) => block.getAttribute(PROMPT_ANCHOR_ATTR)!;

function note(changes: readonly { target: Element; isIntersecting: boolean }[]): void {
  const before = usePromptsInView.getState();
  const inView = new Set(before);
  for (const { target, isIntersecting } of changes) {
    if (isIntersecting) inView.add(idOf(target));
    else inView.delete(idOf(target));
  }
  const isSame = inView.size === before.size && [...inView].every((id) => before.has(id));
  if (!isSame) usePromptsInView.setState(inView, true);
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
