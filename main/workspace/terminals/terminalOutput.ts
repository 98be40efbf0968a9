// Sends terminal output to the page, with flow control. Without it, a fast program would fill the memory, and Ctrl+C
// would take effect only after everything that was already printed had been drawn. So the program is paused until its
// view has drawn most of the output.
import type { Emit, MainEventOf } from '@/bridge/events';
import type { TerminalSessionManager } from './terminalSessionManager';

/** How many characters may be on their way to a view. */
const MAX_OUTSTANDING = 128 * 1024;

export class TerminalOutput {
  /**
   * By terminal key, how many characters the view has yet to draw. A terminal without a view isn't paused, and its
   * output isn't sent: the next view starts with a replay, and sending everything would keep the page too busy.
   */
  private readonly outstanding = new Map<string, number>();

  constructor(
    private readonly emit: Emit,
    private readonly terminals: Pick<TerminalSessionManager, 'pause' | 'resume'>,
  ) {}

  send(event: MainEventOf<'terminalData' | 'ptyData'>): void {
    if ('replay' in event && event.replay) return this.emit(event);
    const { ptyKey, data } = event;
    const before = this.outstanding.get(ptyKey);
    if (before === undefined) return;
    this.emit(event);
    this.outstanding.set(ptyKey, before + data.length);
    if (before + data.length >= MAX_OUTSTANDING) this.terminals.pause(ptyKey);
  }

  /**
   * Reports the progress of a view: 0 when it opens, then how much it has drawn since the last report, and null when it
   * closes.
   */
  drawn(ptyKey: string, count: number | null): void {
    const before = this.outstanding.get(ptyKey);
    if (count === null) this.outstanding.delete(ptyKey);
    else if (count === 0) this.outstanding.set(ptyKey, 0);
    // The count may be too high, because the view also draws output that was already on its way when it opened.
    else if (before !== undefined) this.outstanding.set(ptyKey, Math.max(0, before - count));
    if ((this.outstanding.get(ptyKey) ?? 0) < MAX_OUTSTANDING) this.terminals.resume(ptyKey);
  }

  /** The page is gone, together with all its views. */
  pageGone(): void {
    for (const ptyKey of [...this.outstanding.keys()]) this.drawn(ptyKey, null);
  }
}
