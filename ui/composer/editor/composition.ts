// Notices when the user writes with an input method, for example in Japanese. If the text field is replaced while the
// input method composes characters, some of them are lost or doubled.

let composingIn: Node | undefined;
let latestEnd = -Infinity;
window.addEventListener('compositionstart', ({ target }) => (composingIn = target as Node), true);
window.addEventListener(
  'compositionend',
  () => {
    composingIn = undefined;
    latestEnd = performance.now();
  },
  true,
);

/**
 * Replacing the field takes a moment, in which the next key could begin a new composition. That is least likely right
 * after a word, or when the user has paused. A field that was removed doesn't report the end of its composition.
 */
function canReplaceField(): boolean {
  const sinceEnd = performance.now() - latestEnd;
  return !composingIn?.isConnected && (sinceEnd < 30 || sinceEnd > 1000);
}

/** Resolves immediately if the user writes without an input method. */
export async function compositionEnded(): Promise<void> {
  while (!canReplaceField()) await new Promise((resolve) => setTimeout(resolve, 10));
}
