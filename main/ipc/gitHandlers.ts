// Git queries about a folder, and the watch that reports when their results change.
import { z } from 'zod';
import { GIT_DIFF_SCOPES, MAX_UNTRACKED_PATHS } from '@/shared/types/git';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const cwd = z.string().optional();
const folderSchema = z.object({ cwd });
const givenFolderSchema = z.object({ cwd: z.string() });
const repoSchema = z.object({ repoPath: z.string() });
const mergeBaseSchema = z.object({ cwd, baseRef: z.string().optional() });
const diffSchema = mergeBaseSchema.extend({ scope: z.enum(GIT_DIFF_SCOPES), file: z.string().optional() });
const countsSchema = z.object({ cwd, paths: z.array(z.string()).max(MAX_UNTRACKED_PATHS) });
const logSchema = z.object({ cwd, limit: z.number().int().positive().optional() });
const showFileSchema = z.object({ cwd, ref: z.string(), filePath: z.string().min(1) });
const commitsAheadSchema = z.object({ cwd, baseRef: z.string() });

export function gitHandlers(services: IpcServices): Handlers {
  const { gitService, repoStateWatcher, getDefaultCwd } = services;
  const rootOf = (request: { cwd?: string }) => request.cwd || getDefaultCwd();
  return {
    gitStatus: on(folderSchema, (request) => gitService.status(rootOf(request))),
    gitDiff: on(diffSchema, (request) =>
      gitService.diff(rootOf(request), request.scope, request.file, request.baseRef),
    ),
    gitUntrackedLineCounts: on(countsSchema, (request) =>
      gitService.untrackedLineCounts(rootOf(request), request.paths),
    ),
    gitLog: on(logSchema, (request) => gitService.log(rootOf(request), request.limit)),
    gitIsRepo: on(folderSchema, (request) => gitService.isRepo(rootOf(request))),
    gitRepoInfo: on(givenFolderSchema, ({ cwd }) => {
      // The page asks again whenever something has changed. The folder may have its own repository now.
      repoStateWatcher.lookAgain(cwd);
      return gitService.repoInfo(cwd);
    }),
    gitRemote: on(folderSchema, (request) => gitService.getGitRemote(rootOf(request))),
    gitShowFile: on(showFileSchema, (request) => gitService.showFile(rootOf(request), request.ref, request.filePath)),
    gitLacksFile: on(showFileSchema, (request) => gitService.lacksFile(rootOf(request), request.ref, request.filePath)),
    gitMergeBase: on(mergeBaseSchema, (request) => gitService.resolveMergeBase(rootOf(request), request.baseRef)),
    gitCommitsAhead: on(commitsAheadSchema, (request) => gitService.commitsAhead(rootOf(request), request.baseRef)),
    gitBranches: on(repoSchema, ({ repoPath }) => gitService.branches(repoPath)),
    gitFetch: on(repoSchema, ({ repoPath }) => gitService.fetchAll(repoPath)),
    watchRepoState: on(givenFolderSchema, ({ cwd }) => repoStateWatcher.watch(cwd)),
    stopWatchRepoState: on(givenFolderSchema, ({ cwd }) => repoStateWatcher.stop(cwd)),
  };
}
