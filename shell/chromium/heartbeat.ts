// Notices when the page no longer answers, and when it does again.
import type { Session } from './connection';

/** How many signs of life are missed until it counts as hung. Few, since each wakes a computer that is idle. */
const MISSED_BEATS = 2;

/**
 * Settles when the page's program is free to answer. A pause that was asked for too late must not stop here, where it
 * would pass for the place that held the page up.
 */
export const signOfLife = (session: Session): Promise<unknown> =>
  session.send('Runtime.evaluate', { expression: '1', disableBreaks: true });

export class Heartbeat {
  private beat?: NodeJS.Timeout;
  private missed = 0;
  /** While it is, the page has good reason not to answer. */
  isHeld = false;

  constructor(
    private readonly hungAfterMs: number,
    private readonly onChange: (isHung: boolean) => void,
  ) {}

  begin(session: Session): void {
    this.end();
    this.beat = setInterval(() => this.askForLife(session), this.hungAfterMs / MISSED_BEATS);
  }

  end(): void {
    clearInterval(this.beat);
    this.missed = 0;
  }

  private askForLife(session: Session): void {
    if (this.isHeld) return;
    const onAlive = () => this.onAlive();
    if (this.missed === 0) signOfLife(session).then(onAlive, onAlive);
    // Beats are counted, not time, so that a computer that slept does not make the page look hung.
    this.missed += 1;
    if (this.missed === MISSED_BEATS + 1) this.onChange(true);
  }

  private onAlive(): void {
    const wasHung = this.missed > MISSED_BEATS;
    this.missed = 0;
    if (wasHung) this.onChange(false);
  }
}
