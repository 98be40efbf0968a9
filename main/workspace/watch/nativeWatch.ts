// The system's own watch of a whole folder tree. All native watches of the application start and end here.
import { once } from 'node:events';
import fs from 'node:fs/promises';
import path from 'node:path';
import { Worker } from 'node:worker_threads';
import type { AsyncSubscription, BackendType, Options, SubscribeCallback } from '@parcel/watcher';
import { requireResponsive, unresponsiveDrivesIn } from '@/main/core/responsiveFolder';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { withDeadline } from '@/main/core/withDeadline';

export type WatchSubscription = AsyncSubscription;
export type WatchCallback = SubscribeCallback;

export interface WatchOptions {
  backend: BackendType;
  /** Patterns of paths relative to the watched folder, or absolute folders. */
  ignore?: readonly string[];
  /** Also reports files that were created and deleted at once, as a change without events. */
  reportsShortLived?: boolean;
}

export type Subscribe = (dir: string, callback: WatchCallback, options: WatchOptions) => Promise<WatchSubscription>;

export function backendForPlatform(platform: NodeJS.Platform): BackendType {
  if (platform === 'darwin') return 'fs-events';
  return platform === 'win32' ? 'windows' : 'inotify';
}

let lastCall: Promise<unknown> = Promise.resolve();

/**
 * Runs one call at a time. Each call occupies one of the few threads that all file operations share, for seconds in a
 * home folder, and blocks the other calls. Several at once would leave no thread to read files. Also, the service fails
 * if a watch starts while the last one is ending.
 */
function inTurn<T>(call: () => Promise<T>): Promise<T> {
  const result = lastCall.then(call);
  lastCall = result.catch(() => {});
  return result;
}

/**
 * Rejects if the service can't start. Linux limits how many such services a user can run, and at this limit, `subscribe`
 * would block the main process forever. Node.js has a service of its own in each thread, so a new thread tries to start
 * one.
 */
async function requireFreeService(): Promise<void> {
  await once(new Worker(`require('node:fs').watch('/dev/null').close()`, { eval: true, execArgv: [] }), 'exit');
}

interface TreeWatch {
  begin(): Promise<WatchSubscription>;
  subscription: WatchSubscription;
  callback: WatchCallback;
}

/** The service runs as long as there is one of them. */
const running = new Set<TreeWatch>();

/** The folder may be a link. Its events contain the path as it was given. */
export const subscribeToTree: Subscribe = async (dir, callback, { backend, ignore = [], reportsShortLived }) => {
  // This is outside the queue, because other calls don't have to wait for it.
  await requireResponsive(dir);
  // The service itself doesn't accept links.
  const tree = await fs.realpath(dir);
  const ignored = [...(await ignoresWithin(tree, ignore)), ...(await unresponsiveDrivesIn(tree))];
  return inTurn(async () => {
    const { subscribe } = await import('@parcel/watcher');
    const options: Options = { backend, ignore: ignored };
    const asGiven = (file: string) => (file.startsWith(tree) ? path.join(dir, file.slice(tree.length)) : file);
    const receive: WatchCallback = (error, events) => {
      // The service has left out a file that was created and deleted at once, such as the lock of a `git status`.
      if (!error && events.length === 0 && !reportsShortLived) return;
      callback(error, tree === dir ? events : events.map((event) => ({ ...event, path: asGiven(event.path) })));
    };
    const begin = async () => {
      if (backend === 'inotify' && running.size === 0) await requireFreeService();
      return subscribe(tree, receive, options);
    };
    const subscription = await begin().catch(async (error: unknown) => {
      if (errorMessage(error).includes('inotify_add_watch')) await restartService(options);
      throw error;
    });
    const watch: TreeWatch = { begin, callback, subscription };
    running.add(watch);
    return {
      unsubscribe: () =>
        inTurn(async () => {
          // Without a running service, this call would start one.
          if (running.delete(watch)) await watch.subscription.unsubscribe().catch(() => restartService(options));
        }),
    };
  });
};

/**
 * Ends all watches and starts them again, because the service cleans up after a failed watch only when no watch is
 * left. Linux limits how many folders a user can watch. A watch that fails at this limit keeps its share, which other
 * programs then lack. And if a watch can't end because a folder was moved out of its tree and then deleted, the next
 * watch of the tree would use its outdated list of folders.
 */
async function restartService(options: Options): Promise<void> {
  const { subscribe } = await import('@parcel/watcher');
  const watches = [...running];
  for (const { subscription } of watches) await subscription.unsubscribe().catch(() => {});
  running.clear();
  // The service notices that no watch is left only when one ends successfully or fails to start. This one fails,
  // because its path is a file.
  await subscribe(process.execPath, () => {}, options).catch(() => {});
  for (const watch of watches) {
    try {
      watch.subscription = await watch.begin();
      running.add(watch);
      watch.callback(null, []);
    } catch (failure) {
      watch.callback(new Error('The watch could not be restarted.', { cause: failure }), []);
    }
  }
}

/** Drops ignored folders that contain the whole tree, because otherwise nothing would be reported. */
async function ignoresWithin(tree: string, ignore: readonly string[]): Promise<string[]> {
  const real = await Promise.all(
    ignore.map((entry) => (path.isAbsolute(entry) ? fs.realpath(entry).catch(() => entry) : entry)),
  );
  return real.filter((entry) => !path.isAbsolute(entry) || entry.startsWith(path.join(tree, path.sep)));
}

const pendingUnsubscribes = new Set<Promise<void>>();

/** Resolves when the watch has ended, even if that failed. */
export function unsubscribeQuietly(subscription: Promise<WatchSubscription> | undefined): Promise<void> {
  if (!subscription) return Promise.resolve();
  const ended = subscription
    .then((begun) => begun.unsubscribe())
    .catch(() => {})
    .finally(() => pendingUnsubscribes.delete(ended));
  pendingUnsubscribes.add(ended);
  return ended;
}

/** Waits until all watches that are ending have ended, but at most `timeoutMs`. */
export async function drainPendingUnsubscribes(timeoutMs: number): Promise<void> {
  const pending = [...pendingUnsubscribes];
  if (pending.length === 0) return;
  await withDeadline(timeoutMs, Promise.all(pending), 'too late').catch(() =>
    createLogger('watchBackend').warn({ pending: pending.length }, 'watcher unsubscribe drain timed out'),
  );
}
