// Notifies the page of files that changed in a folder that it shows.
import fs from 'node:fs/promises';
import path from 'node:path';
import { createLogger } from '@/main/core/logging';
import { requireResponsiveFile } from '@/main/core/responsiveFolder';
import { FS_WATCH_IGNORES } from '@/shared/utils/watchIgnores';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { backendForPlatform } from './nativeWatch';
import { type AttachContext, WatcherBase, type WatcherDeps } from './watcherBase';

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

  constructor({ ownFolders = [], ...deps }: FileWatcherDeps) {
    super(deps, createLogger('fileWatcher'));
    this.ignore = [...FS_WATCH_IGNORES, ...ownFolders];
  }

  /**
   * Call this when the page reads a file. If the path leads through a link, the file changes in another folder, which
   * is then watched too. In a worktree, for example, build output is in the user's own checkout.
   */
  async followLink(cwd: string, filePath: string): Promise<void> {
    const file = path.resolve(cwd, filePath);
    try {
      await requireResponsiveFile(file, cwd);
      const [folder, target] = await Promise.all([fs.realpath(cwd), fs.realpath(file)]);
      if (path.relative(folder, target) === path.relative(cwd, file)) return;
      const context = this.contextOf(cwd);
      // Leave out what is in subfolders.
      const options = { backend: backendForPlatform(process.platform), ignore: ['*/*'] };
      context?.subscribeTo(path.dirname(target), () => context.schedule(), options);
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
