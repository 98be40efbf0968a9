// The keys that turn a preview's pages, and the elements in which they keep their usual function.

/** The number of pages by which each key moves. */
export const ARROW_KEY_DELTAS: Readonly<Record<string, number>> = {
  ArrowRight: 1,
  PageDown: 1,
  ArrowLeft: -1,
  PageUp: -1,
};

export const isEditableTarget = (target: EventTarget): boolean =>
  target instanceof HTMLInputElement ||
  target instanceof HTMLTextAreaElement ||
  (target instanceof HTMLElement && target.isContentEditable);
