// Notifies the page of files that changed in a folder that it shows.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { Emit } from '@/bridge/events';
import { requireResponsiveFile } from '@/main/core/responsiveFolder';
import { ChangeReporter } from '@/main/core/watch/changeReporter';
import { isFsWatchIgnored } from '@/shared/utils/watchIgnores';
import { WatcherBase } from './watcherBase';

export class FileWatcher extends WatcherBase {
  /**
   * The application writes to its own folders whenever something happens. Reporting those changes would cause the next
   * write.
   */
  constructor(
    emit: Emit,
    private readonly ownFolders: readonly string[] = [],
  ) {
    super(emit);
  }

  /**
   * Call this when the page reads a file or folder. If its path leads through a link, it changes outside the watched
   * tree, or under another path. For example, the build output that a worktree shows is in the user's own checkout.
   */
  async followLink(cwd: string, shownPath: string): Promise<void> {
    const shown = path.resolve(cwd, shownPath);
    const relativePath = path.relative(cwd, shown);
    try {
      await requireResponsiveFile(shown, cwd);
      const [folder, target] = await Promise.all([fs.realpath(cwd), fs.realpath(shown)]);
      if (path.relative(folder, target) === relativePath) return;
      await this.reporterOf(cwd)?.subscribeTo(shown, { as: relativePath });
    } catch {
      // The file is missing, or its drive doesn't respond.
    }
  }

  protected override attachSubscriptions(cwd: string): ChangeReporter {
    const emitEvent = (paths?: string[]) => this.emit({ type: 'filesChanged', cwd, ...(paths && { paths }) });
    const reporter = new ChangeReporter({ debounceMs: 300, report: emitEvent });
    void reporter.subscribeTo(cwd, { isIgnored: isFsWatchIgnored, ignoredFolders: this.ownFolders });
    return reporter;
  }
}
