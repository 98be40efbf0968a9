// Creates a git repository for each test of a file, independent of the user's configuration and environment.
import fs from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, vi } from 'vitest';
import { runGitStrict } from '@/main/workspace/git/runGit';
import { useTempDir } from './tempDir';

const FOREIGN_SETTINGS = ['XDG_CONFIG_HOME', 'GIT_CONFIG_GLOBAL', 'GIT_CONFIG_COUNT', 'GIT_CONFIG_PARAMETERS'];

/** Call this once per file or block. The repository is the empty folder "repo" in `dir()`. */
export function useGitRepository() {
  const dir = useTempDir();
  const root = () => path.join(dir(), 'repo');
  const git = (...args: string[]) => runGitStrict(root(), args);

  beforeEach(async () => {
    for (const name of FOREIGN_SETTINGS) vi.stubEnv(name, undefined);
    vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1');
    vi.stubEnv('HOME', dir());
    for (const role of ['AUTHOR', 'COMMITTER']) {
      vi.stubEnv(`GIT_${role}_NAME`, 'Ada');
      vi.stubEnv(`GIT_${role}_EMAIL`, 'ada@example.invalid');
    }
    fs.mkdirSync(root());
    await git('init', '--quiet', '--initial-branch=main');
  });
  afterEach(() => vi.unstubAllEnvs());

  return {
    dir,
    root,
    git,
    write(file: string, text: string, mode?: number): string {
      const target = path.join(root(), file);
      fs.mkdirSync(path.dirname(target), { recursive: true });
      fs.writeFileSync(target, text, { mode });
      return target;
    },
    async commit(message: string): Promise<void> {
      await git('add', '--all');
      await git('commit', '--quiet', '--message', message);
    },
  };
}
