// Remembers what a terminal shows, for a view that shows it again.
import { randomUUID } from 'node:crypto';
import { sizeMark } from '@/shared/utils/sizeMarks';
import type { ScreenCopy } from './screenCopy';

const PIECE_LENGTH = 64 * 1024;
const KEPT_LENGTH = 256 * 1024;
/** A view can interpret about this many characters in the time in which it changes its size once. */
const RESIZE_LENGTH = 2048;
/** If the copy is further behind than this, it skips the text: the program prints faster than it can follow. */
const MAX_COPIED_LENGTH = 2 * 1024 * 1024;

/** Finds what could switch on a mode or draw over earlier text. Lines of text and their colours can't. */
const OTHER_THAN_LINES = /[^\P{Control}\t\r\n\x1b]|\r(?![\r\n])|\x1b(?!\[[\d;:]*m)/u;
/** Matches an escape sequence whose end is still missing, or the end of the text. */
const CUT_SEQUENCE = /(?:\x1b(?:\[[^@-~]*|[PX\]^_][^\x07\x1b]*|[ -/]*))?$/u;
const ERASE_TEXT = '\x1b[m\x1b[H\x1b[2J\x1b[3J';

interface Piece {
  text: string;
  /** The size that the terminal had when it printed the text. */
  cols: number;
  rows: number;
  /** The text consists of many lines and nothing else. */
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
  private readonly secret = randomUUID();

  constructor(
    private cols: number,
    private rows: number,
  ) {}

  add(data: string): void {
    this.incomplete += data;
    if (this.incomplete.length >= PIECE_LENGTH) this.endPiece(lastBoundary(this.incomplete));
  }

  resize(cols: number, rows: number): void {
    if (cols === this.cols && rows === this.rows) return;
    this.endPiece(this.incomplete.search(CUT_SEQUENCE));
    this.cols = cols;
    this.rows = rows;
  }

  /** Returns text that reproduces the terminal in a view that follows the size marks. */
  read(): string {
    const { copy, pieces, incomplete, cols, rows } = this;
    let text = '';
    let lastMark = '';
    for (const piece of [...(copy ? [copy.read()] : []), ...pieces, { text: incomplete, cols, rows }]) {
      if (!piece.text) continue;
      const mark = sizeMark(this.secret, piece.cols, piece.rows);
      text += mark === lastMark ? piece.text : mark + piece.text;
      lastMark = mark;
    }
    return text;
  }

  private endPiece(end: number): void {
    const { cols, rows } = this;
    const text = this.incomplete.slice(0, end);
    this.incomplete = this.incomplete.slice(end);
    if (!text) return;
    this.pieces.push({ text, cols, rows, isLines: text.length > RESIZE_LENGTH && !OTHER_THAN_LINES.test(text) });
    if (!this.isShortening) void this.shorten();
  }

  private async shorten(): Promise<void> {
    this.isShortening = true;
    for (let old = this.oldPieces(); old.length > 0; old = this.oldPieces()) {
      const { text, cols, rows } = old[0]!;
      const isBehind = old.reduce((length, piece) => length + piece.text.length, 0) > MAX_COPIED_LENGTH;
      if (isBehind || this.pieces.every(({ isLines }) => isLines)) {
        await this.copy?.write(ERASE_TEXT);
        this.pieces.splice(0, old.length);
      } else {
        this.copy ??= new (await import('./screenCopy')).ScreenCopy(cols, rows);
        this.copy.resize(cols, rows);
        await this.copy.write(text);
        this.pieces.shift();
      }
    }
    this.isShortening = false;
  }

  /** Returns the pieces before those that are kept. */
  private oldPieces(): Piece[] {
    let length = 0;
    const firstKept = this.pieces.findLastIndex(
      ({ text }) => (length += Math.max(text.length, RESIZE_LENGTH)) >= KEPT_LENGTH,
    );
    return this.pieces.slice(0, Math.max(0, firstKept));
  }
}

/**
 * Returns the last position at which no escape sequence is cut in half. If the program saves the cursor and returns to
 * it, that is right after a return, because the copy can only save the cursor where it is.
 */
function lastBoundary(text: string): number {
  const upToReturn = /^.*\x1b(?:8|\[u)/su.exec(text)?.[0];
  if (upToReturn) return upToReturn.length;
  return Math.max(text.lastIndexOf('\x1b['), text.lastIndexOf('\n') + 1) || text.length;
}
