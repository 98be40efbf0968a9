// Notifies the page of files that changed in a folder that it shows.
import path from 'node:path';
import { createLogger } from '@/main/core/logging';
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
