// A log file that is moved aside once it has grown past its limit; one older generation is kept.
import fs from 'node:fs';
import path from 'node:path';
import { makePrivateDirSync, PRIVATE_FILE_MODE } from './privateFiles';

export interface RotatingFileOptions {
  maxBytes: number;
  /** What to do when the full file cannot be moved aside: go on in it (default), or empty it first. */
  whenMoveFails?: 'continue' | 'truncate';
}

/**
 * Appends lines to `file`. Lines are written at once, so they keep the order of the calls and survive a crash.
 * Writing never throws: a log that cannot be written must not stop the work that it describes.
 */
export class RotatingFile {
  private fd: number | undefined;
  private size = 0;

  constructor(
    readonly file: string,
    private readonly options: RotatingFileOptions,
  ) {}

  appendLine(line: string): void {
    try {
      if (this.fd === undefined) this.open();
      if (this.size > this.options.maxBytes) this.archive();
      this.size += fs.writeSync(this.fd!, `${line}\n`);
    } catch {
      // Try afresh with the next line: the folder may be back, the disk may have room again.
      this.close();
    }
  }

  close(): void {
    if (this.fd === undefined) return;
    const fd = this.fd;
    this.fd = undefined;
    try {
      fs.closeSync(fd);
    } catch {
      // Nothing left to close.
    }
  }

  private open(): void {
    makePrivateDirSync(path.dirname(this.file));
    this.fd = fs.openSync(this.file, 'a', PRIVATE_FILE_MODE);
    this.size = fs.fstatSync(this.fd).size;
  }

  private archive(): void {
    this.close();
    try {
      fs.renameSync(this.file, `${this.file}.1`);
    } catch {
      if (this.options.whenMoveFails === 'truncate') fs.truncateSync(this.file, 0);
      this.open();
      // Wait for another full length before the next attempt instead of trying at every line.
      this.size = 0;
      return;
    }
    this.open();
  }
}
