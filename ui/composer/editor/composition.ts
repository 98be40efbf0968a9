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
 * Replacing the field takes a moment, in which the next key could begin a new composition. Only a pause is safe: between
 * two words, the next key is already on its way. A field that was removed doesn't report the end of its composition.
 */
const canReplaceField = (): boolean => !composingIn?.isConnected && performance.now() - latestEnd > 1000;

/** Resolves immediately if the user writes without an input method. */
export async function compositionEnded(): Promise<void> {
  while (!canReplaceField()) await new Promise((resolve) => setTimeout(resolve, 10));
}
