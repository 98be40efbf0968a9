// Notifies the page of files that changed in a folder that it shows.
import fs from 'node:fs/promises';
import path from 'node:path';
import { createLogger } from '@/main/core/logging';
import { requireResponsiveFile } from '@/main/core/responsiveFolder';
import { FS_WATCH_IGNORES } from '@/shared/utils/watchIgnores';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { backendForPlatform } from './nativeWatch';
import { ShallowWatcher } from './shallowWatcher';
import { type AttachContext, WatcherBase, type WatcherDeps } from './watcherBase';

/** A file's date can be this much earlier than the change itself. */
const MAX_CLOCK_LAG_MS = 20;

interface FileWatcherDeps extends WatcherDeps {
  /**
   * Folders to which the application writes whenever something happens. Reporting those changes would cause the next
   * write.
   */
  ownFolders?: readonly string[];
}

export class FileWatcher extends WatcherBase {
  protected override readonly debounceMs = 300;
  private readonly ignore: readonly string[];
  /** Watches what links lead to. It doesn't wait for a pause, because a program may write without one. */
  private readonly targets = new ShallowWatcher(0);

  constructor({ ownFolders = [], ...deps }: FileWatcherDeps) {
    super(deps, createLogger('fileWatcher'));
    this.ignore = [...FS_WATCH_IGNORES, ...ownFolders];
  }

  /**
   * Call this when the page reads a file or folder. If its path leads through a link, it changes outside the watched
   * tree, or under another path. For example, the build output that a worktree shows is in the user's own checkout.
   */
  async followLink(cwd: string, shownPath: string): Promise<void> {
    const readAt = Date.now() - MAX_CLOCK_LAG_MS;
    const shown = path.resolve(cwd, shownPath);
    const relativePath = path.relative(cwd, shown);
    try {
      await requireResponsiveFile(shown, cwd);
      const [folder, target, stats] = await Promise.all([fs.realpath(cwd), fs.realpath(shown), fs.stat(shown)]);
      if (path.relative(folder, target) === relativePath) return;
      this.attach(cwd, `${relativePath}\0${target}`, ({ schedule }) => {
        const report = () => schedule([relativePath]);
        return stats.isDirectory()
          ? this.targets.watchFolder(target, report, readAt)
          : this.targets.watchFile(target, report, readAt);
      });
    } catch {
      // The file is missing, or its drive doesn't respond.
    }
  }

  protected override attachSubscriptions(cwd: string, { schedule, subscribeTo }: AttachContext): void {
    const options = { backend: backendForPlatform(process.platform), ignore: this.ignore };
    subscribeTo(cwd, (_error, events) => schedule(relativePaths(cwd, events)), options);
  }

  protected override emitEvent(cwd: string, paths?: string[]): void {
    this.deps.emit({ type: 'filesChanged', cwd, ...(paths && { paths }) });
  }
}

/** Returns undefined if not all changes can be named. */
function relativePaths(cwd: string, events: readonly { path: string }[]): string[] | undefined {
  const areInside = events.every((event) => workspaceRelativePath(cwd, event.path) !== null);
  return events.length > 0 && areInside ? events.map((event) => path.relative(cwd, event.path)) : undefined;
}
