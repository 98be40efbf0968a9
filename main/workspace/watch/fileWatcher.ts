// Tells the page which files changed below a folder that it shows.
import path from 'node:path';
import { createLogger } from '@/main/core/logging';
import { FS_WATCH_IGNORES } from '@/shared/utils/watchIgnores';
import { workspaceRelativePath } from '@/shared/utils/workspacePath';
import { backendForPlatform } from './nativeWatch';
import { type AttachContext, WatcherBase, type WatcherDeps } from './watcherBase';

interface FileWatcherDeps extends WatcherDeps {
  /** Where the application writes whenever something happens: telling of that would be the next thing to happen. */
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

/** Nothing when they cannot all be named. */
function relativePaths(cwd: string, events: readonly { path: string }[]): string[] | undefined {
  const areInside = events.every((event) => workspaceRelativePath(cwd, event.path) !== null);
  return events.length > 0 && areInside ? events.map((event) => path.relative(cwd, event.path)) : undefined;
}
