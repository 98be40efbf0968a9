// Reports when the file of a previewed page is saved or deleted.
import fs from 'node:fs/promises';
import { createLogger } from '@/main/core/logging';
import {
  parseVexelFileUrl,
  resolveContainedPath,
  type ResolveSessionRoot,
} from '@/main/core/schemes/sessionFileScheme';
import { ChangeReporter } from '@/main/core/watch/changeReporter';

/** The clock of the file system can be this late. */
const MAX_CLOCK_LAG_MS = 20;

const log = createLogger('htmlPreviewWatcher');

export class HtmlPreviewWatcher {
  private readonly reporters = new Set<ChangeReporter>();

  constructor(private readonly resolveRoot: ResolveSessionRoot) {}

  /**
   * Watches the file that a page was loaded from. Returns a function that ends the watch, or null if the page doesn't
   * come from a session's file.
   */
  async watchPage(url: string, onChange: () => void): Promise<(() => void) | null> {
    const page = parseVexelFileUrl(url);
    if (!page) return null;
    const loadedAt = Date.now() - MAX_CLOCK_LAG_MS;
    const root = await this.resolveRoot(page.sessionId).catch((error: unknown) => {
      log.warn('preview watch install failed', error);
    });
    const file = root ? resolveContainedPath(root, page.relPath) : null;
    if (!file) return null;
    const reporter = new ChangeReporter({ debounceMs: 300, report: onChange });
    void reporter.subscribeTo(file, { isOutdated: () => wasSavedSince(file, loadedAt) });
    this.reporters.add(reporter);
    return () => {
      reporter.dispose();
      this.reporters.delete(reporter);
    };
  }

  disposeAll(): void {
    for (const reporter of this.reporters) reporter.dispose();
  }
}

const wasSavedSince = (file: string, time: number): Promise<boolean> =>
  fs.stat(file).then(
    ({ ctimeMs }) => ctimeMs > time,
    () => false,
  );
