// Measures work in a remote workspace over real connections on this machine, compared with the same work without them.
import fs from 'node:fs';
import path from 'node:path';
import { constantCredentialSource } from '@/main/remote/api/credentialSources';
import { NorvexApiClient } from '@/main/remote/api/norvexApiClient';
import { WorkspaceRepoProvisioner } from '@/main/remote/provisioning/repoProvisioner';
import { WorkspaceShellService } from '@/main/remote/shell/workspaceShell';
import { RemoteWorkspacesClient } from '@/main/remote/workspaces/remoteWorkspacesClient';
import { ProjectStore } from '@/main/sessions/projectStore';
import type { SessionEnvironment } from '@/shared/types/session';
import { startApi } from '@/test/doubles/api/start';
import { changeAccount, ORGANIZATIONS } from '@/test/doubles/harness/accountFile';
import { startWorkspaces } from '@/test/doubles/workspace/start';
import { bestOf, inTemporaryFolder, type Measurement, timed } from './measurement';
import { commitFolder, git } from './repositories';
import { timeFlood } from './streaming';
import { withApplication } from './windows';
import { FILES, writeFiles } from './worktrees';

const WORKSPACE = 'harbour';
const KEY = 'bench';

/** Starts both doubles. The environment contains the address of the web API, which accepts `KEY`. */
async function withWorkspaces<T>(dir: string, work: () => Promise<T>): Promise<T> {
  const home = path.join(dir, 'home');
  const doubles = await Promise.all([startApi(dir, home), startWorkspaces(dir)]);
  changeAccount({ apiKey: KEY }, home);
  process.env.VEXEL_TEST_NORVEX_API_URL = doubles[0].url;
  try {
    return await work();
  } finally {
    delete process.env.VEXEL_TEST_NORVEX_API_URL;
    await Promise.all(doubles.map((double) => double.stop()));
  }
}

/** The workspace already has a clone, as for every session of a project except the first. */
export const benchRemoteWorktree = (): Promise<Measurement> =>
  inTemporaryFolder((dir) =>
    withWorkspaces(dir, async () => {
      const origin = path.join(dir, 'origin');
      writeFiles(path.join(origin, 'src'), FILES);
      commitFolder(origin);
      const bare = path.join(dir, 'bare');
      fs.mkdirSync(bare);
      git(bare, 'clone', '--quiet', '--no-checkout', origin, '.');

      const workspaces = new RemoteWorkspacesClient(
        new NorvexApiClient({ credentials: constantCredentialSource(KEY, 'bench') }),
      );
      const account = { getCurrentOrganization: async () => ORGANIZATIONS[0] };
      const provisioner = new WorkspaceRepoProvisioner(new WorkspaceShellService({ account, workspaces }));
      let count = 0;
      const provision = () =>
        provisioner.provision({
          workspaceId: WORKSPACE,
          projectId: 'large',
          appSessionId: `session${count++}`,
          originUrl: origin,
          originBranch: 'main',
          onStep: () => {},
        });
      await provision();
      const best = await bestOf(
        5,
        () => timed(provision),
        () =>
          timed(() => {
            git(bare, 'fetch', '--prune', 'origin');
            git(bare, 'worktree', 'add', '--detach', path.join(dir, `worktree${count++}`), 'origin/main');
          }),
      );
      return {
        name: `a remote worktree of ${FILES} files, for a second session`,
        unit: 'ms',
        ...best,
        aim: { ratio: 2 },
        note: 'baseline: git fetch and git worktree add',
      };
    }),
  );

/** Uses the same agent twice: in a workspace, and locally. */
export const benchRemoteFlood = (): Promise<Measurement> =>
  inTemporaryFolder((dir) =>
    withWorkspaces(dir, async () => {
      const folderPath = path.join(dir, 'project');
      fs.mkdirSync(folderPath);
      const projects = new ProjectStore(path.join(dir, 'data/app-data/projects.json'));
      const { id: projectId } = await projects.createProject({ name: 'Plain', folderPath });
      const env = { VEXEL_TEST_NORVEX_API_URL: process.env.VEXEL_TEST_NORVEX_API_URL ?? '', VEXEL_API_KEY: KEY };
      let count = 0;
      const best = await withApplication(
        dir,
        async ({ page }) => {
          await page.getByRole('tab', { name: 'Code', exact: true }).click();
          const flood = (environment: SessionEnvironment) => async () => {
            const title = `Flood ${count++}`;
            const session = { projectId, title, scope: 'code', isWorktree: false, environment };
            await page.evaluate(`vexel.createAndOpenSession(${JSON.stringify(session)})`);
            await page.getByRole('navigation', { name: 'Sessions' }).getByTitle(title, { exact: true }).click();
            await page.getByRole('heading', { name: title, exact: true }).waitFor();
            return timeFlood(page, async (text) => {
              await page.getByRole('textbox', { name: /prompt input/i }).fill(text);
              await page.keyboard.press('Enter');
            });
          };
          return bestOf(2, flood({ kind: 'remote', workspaceId: WORKSPACE }), flood({ kind: 'local' }));
        },
        env,
      );
      return {
        name: '100,000 tokens from a remote workspace',
        unit: 'ms',
        ...best,
        aim: { ratio: 1.5 },
        note: 'baseline: from the local agent',
      };
    }),
  );
