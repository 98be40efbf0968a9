// A hidden view's page stands nearly still: the window that it has in its browser, and that nobody sees, is minimised,
// and the page no longer believes that it has the focus. Without the picture alone it would go on at full speed.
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
