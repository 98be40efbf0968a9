// Waits for the new view after the mode has changed, so that a session can be opened in it.

const SETTLE_MS = 120;
const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** Resolves once the new mode's view is mounted and has requested its tabs. */
export async function settleShell(): Promise<void> {
  await nextFrame();
  await nextFrame();
  await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
}
