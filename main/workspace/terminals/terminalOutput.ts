// The way by which all that terminals print reaches the page. Without it a fast program would fill the memory, and a
// Ctrl+C would wait behind all that it had printed: so it is held back until its view has drawn most of that.
import type { Emit, MainEventOf } from '@/bridge/events';
import type { TerminalSessionManager } from './terminalSessionManager';

/** So many characters may be on their way to a view. */
const MAX_OUTSTANDING = 128 * 1024;

export class TerminalOutput {
  /**
   * By key, what a view has yet to draw. A terminal without a view is not held back, and its output stays here: the next
   * view gets the newest of it, and a page that is sent all of it would have no time for anything else.
   */
  private readonly outstanding = new Map<string, number>();

  constructor(
    private readonly emit: Emit,
    private readonly terminals: Pick<TerminalSessionManager, 'pause' | 'resume'>,
  ) {}

  send(event: MainEventOf<'terminalData'> | MainEventOf<'ptyData'>): void {
    if ('replay' in event && event.replay) return this.emit(event);
    const { ptyKey, data } = event;
    const before = this.outstanding.get(ptyKey);
    if (before === undefined) return;
    this.emit(event);
    this.outstanding.set(ptyKey, before + data.length);
    if (before + data.length >= MAX_OUTSTANDING) this.terminals.pause(ptyKey);
  }

  /** A view's report: 0 when it begins, then how much it has drawn since the last one, null when it ends. */
  drawn(ptyKey: string, count: number | null): void {
    const before = this.outstanding.get(ptyKey);
    if (count === null) this.outstanding.delete(ptyKey);
    else if (count === 0) this.outstanding.set(ptyKey, 0);
    // It also draws what was on its way when it began.
    else if (before !== undefined) this.outstanding.set(ptyKey, Math.max(0, before - count));
    if ((this.outstanding.get(ptyKey) ?? 0) < MAX_OUTSTANDING) this.terminals.resume(ptyKey);
  }

  /** The page is gone, and all views with it. */
  pageGone(): void {
    for (const ptyKey of [...this.outstanding.keys()]) this.drawn(ptyKey, null);
  }
}
