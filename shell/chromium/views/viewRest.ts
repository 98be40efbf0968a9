// Almost completely suspends the page of a hidden view: its invisible window in the browser is minimised, and the page
// loses the simulated focus. Just stopping the images would let the page continue at full speed.
import type { Session } from '../connection';

interface Connected {
  browser: Session;
  session: Session;
  windowId: unknown;
}

export class ViewRest {
  private connected?: Connected;
  private isAwake = false;

  async connect(browser: Session, session: Session, targetId: string): Promise<void> {
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId });
    this.connected = { browser, session, windowId };
    this.apply();
  }

  wake(isAwake: boolean): void {
    if (isAwake === this.isAwake) return;
    this.isAwake = isAwake;
    this.apply();
  }

  private apply(): void {
    const { connected, isAwake } = this;
    connected?.browser.tell('Browser.setWindowBounds', {
      windowId: connected.windowId,
      bounds: { windowState: isAwake ? 'normal' : 'minimized' },
    });
    connected?.session.tell('Emulation.setFocusEmulationEnabled', { enabled: isAwake });
  }
}
