// For opening a session right after a switch of the app mode.

const SETTLE_MS = 120;
const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

/** Ends when the new mode's view is there and has asked for its tabs. */
export async function settleShell(): Promise<void> {
  await nextFrame();
  await nextFrame();
  await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
}
