import os from 'node:os';
import { beforeEach, expect, it, vi } from 'vitest';
import {
  RemoteSessionError,
  RemoteSessionPendingAttachError,
  RemoteSessionUnreachableError,
} from '@/main/core/remoteSessionErrors';
import { toMeta } from '@/main/sessions/sessionMeta';
import { newSessionRecord } from '@/main/sessions/sessionRecord';
import type { GitService } from '@/main/workspace/git/gitService';
import type { Session } from '@/shared/types/session';
import { NorvexApiError } from '../api/norvexApiError';
import type { ReadinessArgs } from '../worker/readiness';
import { RepoDiscoveryService, resolveWorkspaceOriginBranch } from './repoDiscovery';
import { RemoteSessionStartService } from './remoteSessionStart';

const NO_REPOSITORY = { isRepo: false, originUrl: null, defaultBranch: null };
const ORIGIN = { isRepo: true, originUrl: 'https://code.test/ana/shop.git', defaultBranch: 'main' };

const environment = { kind: 'remote', workspaceId: 'ws-1' } as const;
let session: Session;
let stored: Partial<Session> | null;
let reported: string[];
let tokens: number;
let deps: ReturnType<typeof makeDeps>;

beforeEach(() => {
  session = newSessionRecord({ scope: 'code', projectId: 'shop', baseRef: 'origin/feature', environment });
  stored = {};
  reported = [];
  tokens = 0;
  deps = makeDeps();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

const makeDeps = () => ({
  account: { getCurrentOrganization: async () => ({ id: 'org', name: 'Org' }) },
  workspaces: {
    resumeWorkspace: vi.fn(async () => {}),
    getRemoteWorkspace: vi.fn(async () => ({ id: 'ws-1', name: 'One', uri: 'https://ws-1.test' })),
    exchangeWorkspaceToken: vi.fn(async () => ({ token: `token-${++tokens}` })),
  },
  readiness: { waitForReady: vi.fn(({ locate }: ReadinessArgs) => locate()) },
  worker: { createSession: vi.fn(async ({ name }: { name: string }) => ({ name })) },
  sessionStore: {
    async updateSession(_projectId: string, _id: string, patch: object) {
      return stored && (Object.assign(stored, patch) as Session);
    },
    findMetaSync: () => (stored ? toMeta(session) : undefined),
  },
  gitService: { getOriginInfo: vi.fn(async (): ReturnType<GitService['getOriginInfo']> => ORIGIN) },
  provisioner: {
    provision: vi.fn(async ({ onStep }: { onStep(step: 'cloning' | 'creating-worktree'): void }) => {
      onStep('cloning');
      onStep('creating-worktree');
      return '/home/dev/worktree';
    }),
  },
  directoryProvisioner: { provision: async () => '/home/dev/shop' },
  worktreeCleanup: { delete: vi.fn() },
});

const service = () =>
  new RemoteSessionStartService({
    ...deps,
    repoDiscovery: new RepoDiscoveryService(deps.gitService),
    onProvisioningProgress: (_id, { state, step }) => reported.push(step ?? state),
    onSessionRecorded: (projectId) => reported.push(`recorded ${projectId}`),
  });
const request = (projectFolder = '/work/shop') => ({ session, workspaceId: 'ws-1', projectFolder });

it('prepares a worktree from the selected branch, starts the agent and stores its folder, once for two callers', async () => {
  const starts = service();
  const [first, second] = await Promise.all([starts.create(request()), starts.create(request())]);
  expect(first).toBeInstanceOf(RemoteSessionPendingAttachError);
  expect(second).toBe(first);
  expect(deps.provisioner.provision).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ appSessionId: session.id, originUrl: ORIGIN.originUrl, originBranch: 'feature' }),
  );
  // This needs a new token, because the first one may have expired during a long clone.
  expect(deps.worker.createSession).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ name: `tavrin-${session.id}`, token: 'token-2' }),
  );
  expect(stored).toEqual({ cwd: '/home/dev/worktree', isWorktree: true });
  // The second caller also receives the current progress.
  expect(reported).toEqual(['starting', 'preparing', 'preparing', 'cloning', 'creating-worktree', 'recorded shop']);
});

it.each([
  ['that is not a repository', os.tmpdir(), NO_REPOSITORY],
  ['without a folder', '', ORIGIN],
])('creates a plain folder for a project %s', async (_, folder, origin) => {
  deps.gitService.getOriginInfo.mockResolvedValueOnce(origin);
  session.isWorktree = true;
  expect(await service().create(request(folder))).toBeInstanceOf(RemoteSessionPendingAttachError);
  expect(stored).toEqual({ cwd: '/home/dev/shop', isWorktree: false });
  expect(reported).toEqual(['starting', 'preparing', 'recorded shop']);
});

it.each<[string, () => unknown, object]>([
  [
    'a project without an origin',
    () => deps.gitService.getOriginInfo.mockResolvedValueOnce({ ...ORIGIN, originUrl: null }),
    { name: 'RemoteSessionError', message: expect.stringContaining("has no 'origin' remote") },
  ],
  [
    'a project whose folder is missing',
    () => deps.gitService.getOriginInfo.mockResolvedValueOnce(NO_REPOSITORY),
    { name: 'RemoteSessionError', message: "The project folder '/work/shop' is missing. Restore it, then retry." },
  ],
  [
    "a repository that git can't open",
    () => deps.gitService.getOriginInfo.mockResolvedValueOnce({ ...NO_REPOSITORY, problem: 'Dubious ownership' }),
    { name: 'RemoteSessionError', message: 'Dubious ownership' },
  ],
  [
    'no API key',
    () => deps.workspaces.exchangeWorkspaceToken.mockRejectedValueOnce(new NorvexApiError('missing-api-key', 'none')),
    { code: 'REMOTE_WORKSPACES_NOT_CONFIGURED', message: expect.stringContaining('No Norvex API key') },
  ],
  [
    'a known type of failure, unchanged',
    () => deps.worker.createSession.mockRejectedValueOnce(new RemoteSessionUnreachableError('no answer')),
    { name: 'RemoteSessionUnreachableError', message: 'no answer' },
  ],
  [
    'any other failure',
    () => deps.workspaces.getRemoteWorkspace.mockRejectedValueOnce(new Error('odd')),
    { message: expect.stringMatching(/^Could not create a session on remote workspace 'ws-1' Retry — /) },
  ],
])('reports %s, keeps the record unchanged, and can be retried', async (_, fail, refusal) => {
  const starts = service();
  fail();
  expect(await starts.create(request())).toMatchObject(refusal);
  expect(stored).toEqual({});
  expect(await starts.create(request())).toBeInstanceOf(RemoteSessionPendingAttachError);
});

it('cleans up if the session was deleted in the meantime', async () => {
  stored = null;
  const answer = await service().create(request());
  expect(answer).toBeInstanceOf(RemoteSessionError);
  expect(answer.message).toMatch(/^Could not record the session/);
  expect(reported).not.toContain('recorded shop');
  expect(deps.worktreeCleanup.delete).toHaveBeenCalledExactlyOnceWith({
    workspaceId: 'ws-1',
    projectId: 'shop',
    appSessionId: session.id,
    sessionCwd: '/home/dev/worktree',
  });
});

it.each([
  ['', 'main'],
  ['HEAD', 'main'],
  ['origin/feature/a', 'feature/a'],
  ['feature/a', 'feature/a'],
])('resolves the base ref %j to the branch %s', (baseRef, branch) => {
  expect(resolveWorkspaceOriginBranch(baseRef, 'main')).toBe(branch);
});
