// Git queries about a folder, and the watch that reports when their results change.
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import { GIT_DIFF_SCOPES, MAX_UNTRACKED_PATHS } from '@/shared/types/git';
import { registerHandler, validate } from './registerHandler';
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

type GitServices = Pick<IpcServices, 'channels' | 'gitService' | 'repoStateWatcher' | 'getDefaultCwd'>;

export function registerGitHandlers(services: GitServices): OperationName[] {
  const { channels, gitService, repoStateWatcher, getDefaultCwd } = services;
  const rootOf = (request: { cwd?: string }) => request.cwd || getDefaultCwd();
  return [
    registerHandler(channels, 'gitStatus', (payload) =>
      gitService.status(rootOf(validate('gitStatus', folderSchema, payload ?? {}))),
    ),
    registerHandler(channels, 'gitDiff', (payload) => {
      const request = validate('gitDiff', diffSchema, payload);
      return gitService.diff(rootOf(request), request.scope, request.file, request.baseRef);
    }),
    registerHandler(channels, 'gitUntrackedLineCounts', (payload) => {
      const request = validate('gitUntrackedLineCounts', countsSchema, payload);
      return gitService.untrackedLineCounts(rootOf(request), request.paths);
    }),
    registerHandler(channels, 'gitLog', (payload) => {
      const request = validate('gitLog', logSchema, payload ?? {});
      return gitService.log(rootOf(request), request.limit);
    }),
    registerHandler(channels, 'gitIsRepo', (payload) =>
      gitService.isRepo(rootOf(validate('gitIsRepo', folderSchema, payload ?? {}))),
    ),
    registerHandler(channels, 'gitRepoInfo', (payload) => {
      const { cwd } = validate('gitRepoInfo', givenFolderSchema, payload);
      // The page asks again whenever something has changed. The folder may have its own repository now.
      repoStateWatcher.lookAgain(cwd);
      return gitService.repoInfo(cwd);
    }),
    registerHandler(channels, 'gitRemote', (payload) =>
      gitService.getGitRemote(rootOf(validate('gitRemote', folderSchema, payload ?? {}))),
    ),
    registerHandler(channels, 'gitShowFile', (payload) => {
      const request = validate('gitShowFile', showFileSchema, payload);
      return gitService.showFile(rootOf(request), request.ref, request.filePath);
    }),
    registerHandler(channels, 'gitMergeBase', (payload) => {
      const request = validate('gitMergeBase', mergeBaseSchema, payload ?? {});
      return gitService.resolveMergeBase(rootOf(request), request.baseRef);
    }),
    registerHandler(channels, 'gitCommitsAhead', (payload) => {
      const request = validate('gitCommitsAhead', commitsAheadSchema, payload);
      return gitService.commitsAhead(rootOf(request), request.baseRef);
    }),
    registerHandler(channels, 'gitBranches', (payload) =>
      gitService.branches(validate('gitBranches', repoSchema, payload).repoPath),
    ),
    registerHandler(channels, 'gitFetch', (payload) =>
      gitService.fetchAll(validate('gitFetch', repoSchema, payload).repoPath),
    ),
    registerHandler(channels, 'watchRepoState', (payload) =>
      repoStateWatcher.watch(validate('watchRepoState', givenFolderSchema, payload).cwd),
    ),
    registerHandler(channels, 'stopWatchRepoState', (payload) =>
      repoStateWatcher.stop(validate('stopWatchRepoState', givenFolderSchema, payload).cwd),
    ),
  ];
}
