// A log file that is renamed when it exceeds its size limit. One older file is kept.
import fs from 'node:fs';
import path from 'node:path';
import { makePrivateDirSync, PRIVATE_FILE_MODE } from './privateFiles';

export interface RotatingFileOptions {
  maxBytes: number;
  /** What to do if a full file can't be renamed: continue writing to it (default), or empty it first. */
  whenMoveFails?: 'continue' | 'truncate';
}

/**
 * Appends lines to `file`. They are written synchronously, so that they keep their order and survive a crash. Writing
 * never throws, because a log that can't be written must not stop the work that it describes.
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
      // Retry with the next line: the folder may exist again, or the disk may have room.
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
      // The file could not be renamed. Count from 0 again, so that the next attempt follows after another `maxBytes`,
      // not with every line.
      this.size = 0;
      return;
    }
    this.open();
  }
}
