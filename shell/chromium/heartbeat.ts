// Notices when the page stops responding, and when it responds again.
import type { Session } from './connection';

/**
 * The number of missed beats after which the page counts as hung. Kept low, because with more beats in the same time,
 * an idle computer would wake more often.
 */
const MISSED_BEATS = 2;

export class Heartbeat {
  private beat?: NodeJS.Timeout;
  private missed = 0;
  /** While this is true, the page has a good reason not to respond. */
  isHeld = false;

  constructor(
    private readonly hungAfterMs: number,
    private readonly onChange: (isHung: boolean) => void,
  ) {}

  begin(session: Session): void {
    this.end();
    this.beat = setInterval(() => this.checkPage(session), this.hungAfterMs / MISSED_BEATS);
  }

  end(): void {
    clearInterval(this.beat);
    this.missed = 0;
  }

  private checkPage(session: Session): void {
    if (this.isHeld) return;
    const onResponse = () => this.onResponse();
    if (this.missed === 0) session.send('Runtime.evaluate', { expression: '1' }).then(onResponse, onResponse);
    // Count beats instead of time, so that the page doesn't look hung after the computer has slept.
    this.missed += 1;
    if (this.missed === MISSED_BEATS + 1) this.onChange(true);
  }

  private onResponse(): void {
    const wasHung = this.missed > MISSED_BEATS;
    this.missed = 0;
    if (wasHung) this.onChange(false);
  }
}
