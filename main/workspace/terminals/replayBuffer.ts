// Remembers what a terminal shows, for a view that shows it again.
import type { ScreenCopy } from './screenCopy';

const PIECE_LENGTH = 64 * 1024;
const KEPT_LENGTH = 256 * 1024;
/** If the copy is further behind than this, it skips the text. Interpreting it would block all other work for 100 ms. */
const MAX_COPIED_LENGTH = 2 * 1024 * 1024;

/** Finds what could switch on a mode or draw over earlier text. Lines of text and their colours can't. */
const OTHER_THAN_LINES = /[^\P{Control}\t\r\n\x1b]|\r(?![\r\n])|\x1b(?!\[[\d;:]*m)/u;
/** Ends the scrolling region. That moves the cursor, so it has to be put back. */
const END_REGION = '\x1b7\x1b[r\x1b8';
const ERASE_TEXT = '\x1b[m\x1b[H\x1b[2J\x1b[3J';

interface Piece {
  text: string;
  isLines: boolean;
}

/**
 * Keeps the newest output as it is. Older output may have switched on modes and drawn parts of the screen that are still
 * in use, so a copy of the terminal interprets it. Lines of text that have scrolled away are dropped instead, because
 * programs can print them faster than the copy could follow.
 */
export class ReplayBuffer {
  private copy: ScreenCopy | undefined;
  /** From the oldest to the newest. */
  private readonly pieces: Piece[] = [];
  /** The beginning of the next piece. */
  private incomplete = '';
  private isShortening = false;

  constructor(
    private cols: number,
    private rows: number,
  ) {}

  add(data: string): void {
    this.incomplete += data;
    if (this.incomplete.length < PIECE_LENGTH) return;
    const end = lastBoundary(this.incomplete);
    const text = this.incomplete.slice(0, end);
    this.incomplete = this.incomplete.slice(end);
    this.pieces.push({ text, isLines: !OTHER_THAN_LINES.test(text) });
    if (!this.isShortening) void this.shorten();
  }

  resize(cols: number, rows: number): void {
    if (cols === this.cols && rows === this.rows) return;
    this.cols = cols;
    this.rows = rows;
    this.copy?.resize(cols, rows);
    // A terminal does the same when its size changes. The output may end within an escape sequence.
    this.incomplete = this.incomplete.replace(/(?:\x1b(?:\[[^@-~]*)?)?$/u, `${END_REGION}$&`);
  }

  /** Returns text that reproduces the terminal. */
  read(): string {
    return (this.copy?.read() ?? '') + textOf(this.pieces) + this.incomplete;
  }

  private async shorten(): Promise<void> {
    this.isShortening = true;
    for (let old = this.oldPieces(); old.length > 0; old = this.oldPieces()) {
      const text = textOf(old);
      const isNeeded = text.length <= MAX_COPIED_LENGTH && !this.pieces.every(({ isLines }) => isLines);
      if (isNeeded) this.copy ??= new (await import('./screenCopy')).ScreenCopy(this.cols, this.rows);
      await this.copy?.write(isNeeded ? text : ERASE_TEXT);
      this.pieces.splice(0, old.length);
    }
    this.isShortening = false;
  }

  /** Returns the pieces before those that are kept. */
  private oldPieces(): Piece[] {
    let length = 0;
    const firstKept = this.pieces.findLastIndex(({ text }) => (length += text.length) >= KEPT_LENGTH);
    return this.pieces.slice(0, Math.max(0, firstKept));
  }
}

const textOf = (pieces: Piece[]): string => pieces.map(({ text }) => text).join('');

/**
 * Returns the last position at which no escape sequence is cut in half. If the program saves the cursor and returns to
 * it, that is right after a return, because the copy can only save the cursor where it is.
 */
function lastBoundary(text: string): number {
  const upToReturn = /^.*\x1b(?:8|\[u)/su.exec(text)?.[0];
  if (upToReturn) return upToReturn.length;
  return Math.max(text.lastIndexOf('\x1b['), text.lastIndexOf('\n') + 1) || text.length;
}
