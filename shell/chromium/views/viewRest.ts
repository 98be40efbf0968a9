// Suspends the page of a hidden view almost completely, by minimising its window in the views' browser and removing the
// simulated focus. If only the images were stopped, the page would continue at full speed.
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
