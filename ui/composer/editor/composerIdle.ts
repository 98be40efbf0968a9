// Tells when a new session can replace its composer without disturbing the user.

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
 * Whether the user is writing with an input method, for example in Japanese. If the text field were replaced, characters
 * would be lost or doubled, even between two words: the next key may already be on its way. A field that was removed
 * doesn't report the end of its composition.
 */
const isComposing = (): boolean => !!composingIn?.isConnected || performance.now() - latestEnd < 1000;

/** If a menu or a list of suggestions disappeared, the Enter that was meant for it would send the text. */
const isChoosing = (): boolean => document.querySelector('[role="menu"], [role="listbox"]') !== null;

export async function composerIdle(): Promise<void> {
  while (isComposing() || isChoosing()) await new Promise((resolve) => setTimeout(resolve, 10));
}
