// Notices when the page no longer answers, and when it does again.
import type { Session } from './connection';

/** How often the page is asked for a sign of life, and how many are missed until it counts as hung. */
const BEAT_MS = 1000;
const MISSED_BEATS = 5;

export class Heartbeat {
  private beat?: NodeJS.Timeout;
  private missed = 0;

  constructor(private readonly onChange: (isHung: boolean) => void) {}

  begin(session: Session): void {
    this.beat = setInterval(() => this.askForLife(session), BEAT_MS);
  }

  end(): void {
    clearInterval(this.beat);
    this.missed = 0;
  }

  private askForLife(session: Session): void {
    const onAlive = () => this.onAlive();
    if (this.missed === 0) session.send('Runtime.evaluate', { expression: '1' }).then(onAlive, onAlive);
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
