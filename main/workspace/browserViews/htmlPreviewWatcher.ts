// Reports when the file of a previewed page is saved or deleted.
import fs from 'node:fs';
import path from 'node:path';
import { createLogger } from '@/main/core/logging';
import {
  parseVexelFileUrl,
  resolveContainedPath,
  type ResolveSessionRoot,
} from '@/main/core/schemes/sessionFileScheme';
import { ShallowWatcher } from '../watch/shallowWatcher';

const log = createLogger('htmlPreviewWatcher');

export class HtmlPreviewWatcher {
  private readonly files = new ShallowWatcher(300);

  constructor(private readonly resolveRoot: ResolveSessionRoot) {}

  /**
   * Watches the file that a page was loaded from. Returns a function that ends the watch, or null if the page doesn't
   * come from a session's file.
   */
  async watchPage(url: string, onChange: () => void): Promise<(() => void) | null> {
    const page = parseVexelFileUrl(url);
    if (!page) return null;
    const loadedAt = Date.now();
    try {
      const root = await this.resolveRoot(page.sessionId);
      const file = root ? resolveContainedPath(root, page.relPath) : null;
      if (!file) return null;
      const isLink = fs.lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink();
      if (!isLink) return this.files.watchFile(file, onChange, loadedAt);
      const target = path.resolve(path.dirname(file), fs.readlinkSync(file));
      const stops = [this.files.watchFile(file, onChange), this.files.watchFile(target, onChange, loadedAt)];
      return () => stops.forEach((stop) => stop());
    } catch (error) {
      log.warn('preview watch install failed', error);
      return null;
    }
  }

  disposeAll(): void {
    this.files.disposeAll();
  }
}
