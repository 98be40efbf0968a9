// Notices changes to the configuration file, even if its folder was missing for a while.
import fs from 'node:fs';
import path from 'node:path';
import { backoffLadder } from '../backoffLadder';
import { createLogger } from '../logging';

const log = createLogger('config');

const REARM_BASE_MS = 1_000;
const REARM_MAX_MS = 60_000;
const SETTLE_MS = 200;

export class ConfigWatch {
  private watcher: fs.FSWatcher | undefined;
  private settleTimer: NodeJS.Timeout | undefined;
  private rearmTimer: NodeJS.Timeout | undefined;
  private readonly rearmLadder = backoffLadder(REARM_BASE_MS, REARM_MAX_MS);

  constructor(
    private readonly getFile: () => string,
    private readonly onChange: () => void,
    /** Called when the watch works again. The file may have changed in the meantime. */
    private readonly onReturn: () => void,
  ) {}

  /**
   * Watches the file's folder, because editors and the application replace the file with a renamed one, which ends a
   * watch on the file itself. Returns false if there is nothing to watch yet.
   */
  start(): boolean {
    this.stop();
    const file = realPath(this.getFile());
    const dir = path.dirname(file);
    try {
      const watcher = fs.watch(dir, (event, name) => {
        if (name === null || name === path.basename(file)) this.onTouched();
        // If the folder is moved or removed, the watch reports the folder's own name, and nothing after that.
        else if (event === 'rename' && name === path.basename(dir) && !fs.existsSync(path.join(dir, name))) {
          this.onError(new Error(`${dir} was moved or removed`));
        }
      });
      watcher.on('error', (error) => this.onError(error));
      this.watcher = watcher;
      return true;
    } catch {
      return false;
    }
  }

  stop(): void {
    this.watcher?.close();
    this.watcher = undefined;
    clearTimeout(this.settleTimer);
    clearTimeout(this.rearmTimer);
    this.rearmTimer = undefined;
  }

  /** Editors save in several steps, so the file is read after the last one. */
  private onTouched(): void {
    this.rearmLadder.reset();
    clearTimeout(this.settleTimer);
    this.settleTimer = setTimeout(this.onChange, SETTLE_MS);
  }

  private onError(error: unknown): void {
    log.warn('config watch error', error);
    this.watcher?.close();
    this.watcher = undefined;
    if (!this.rearmTimer) this.scheduleRearm();
  }

  private scheduleRearm(): void {
    this.rearmTimer = setTimeout(() => {
      this.rearmTimer = undefined;
      if (this.start()) this.onReturn();
      else this.scheduleRearm();
    }, this.rearmLadder.next());
  }
}

function realPath(file: string): string {
  try {
    return fs.realpathSync(file);
  } catch {
    return file;
  }
}
