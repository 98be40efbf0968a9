// Pinned prompts cover the top of a conversation. This module tells the browser how much of it, so that everything the
// browser scrolls to appears below them: a focused button, the target of a link, or the next page.
import { CHAT_SCROLLER_ATTR } from '@/shared/constants/app';

/** The prompts in view, with their conversation's scroller. No others are measured, because there can be thousands. */
const inView = new Map<Element, HTMLElement>();

/** In a very low window, prompts scroll away with the text. */
const pinned = () => [...inView].filter(([prompt]) => getComputedStyle(prompt).position === 'sticky');

function keepClear(scroller: HTMLElement): void {
  const heights = pinned().flatMap(([prompt, owner]) => (owner === scroller ? prompt.clientHeight : []));
  // The text also fades out below a prompt.
  scroller.style.scrollPaddingTop = heights.length > 0 ? `calc(${Math.max(...heights)}px + 1rem)` : '';
}

/** If the focus moves into a pinned prompt, the browser must not scroll at all, because the prompt is already visible. */
function allowFocusIn(next: EventTarget | null): void {
  for (const [prompt, scroller] of inView) {
    if (!(next instanceof Node) || !prompt.contains(next)) continue;
    scroller.style.scrollPaddingTop = '';
    // The browser scrolls before this event.
    document.addEventListener('focusin', () => keepClear(scroller), { once: true });
  }
}

let observers: { sizes: ResizeObserver; visibility: IntersectionObserver } | undefined;

function startObserving() {
  const sizes = new ResizeObserver(() => new Set(inView.values()).forEach(keepClear));
  const visibility = new IntersectionObserver((changes) => {
    for (const { target, isIntersecting } of changes) {
      const scroller = target.closest<HTMLElement>(`[${CHAT_SCROLLER_ATTR}]`);
      if (!scroller || isIntersecting === inView.has(target)) continue;
      if (isIntersecting) {
        inView.set(target, scroller);
        sizes.observe(target);
      } else {
        inView.delete(target);
        sizes.unobserve(target);
      }
      keepClear(scroller);
    }
  });
  document.addEventListener('focusout', ({ relatedTarget }) => allowFocusIn(relatedTarget));
  return { sizes, visibility };
}

/** The `ref` of a pinned prompt. */
export function watchPinned(prompt: HTMLElement | null): (() => void) | undefined {
  if (!prompt) return undefined;
  const { sizes, visibility } = (observers ??= startObserving());
  visibility.observe(prompt);
  return () => {
    visibility.unobserve(prompt);
    sizes.unobserve(prompt);
    inView.delete(prompt);
  };
}
