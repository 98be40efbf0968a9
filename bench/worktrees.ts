// How soon a session has a worktree of its own, against git alone.
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { GitService } from '@/main/workspace/git/gitService';
import { WorktreeService } from '@/main/workspace/worktrees/worktreeService';
import { bestOf, inTemporaryFolder, type Measurement, timed } from './measurement';

const FILES = 5000;
const DEPENDENCY_FILES = 20_000;
const FILES_IN_A_FOLDER = 50;

function writeFiles(dir: string, count: number): void {
  for (let index = 0; index < count; index++) {
    const folder = path.join(dir, `folder${Math.floor(index / FILES_IN_A_FOLDER)}`);
    if (index % FILES_IN_A_FOLDER === 0) fs.mkdirSync(folder, { recursive: true });
    fs.writeFileSync(path.join(folder, `file${index}.ts`), `export const value${index} = ${index};\n`.repeat(20));
  }
}

export function benchWorktrees(): Promise<Measurement> {
  return inTemporaryFolder(async (dir) => {
    const repoPath = path.join(dir, 'repo');
    const git = (...args: string[]) =>
      execFileSync('git', ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.invalid', ...args], {
        cwd: repoPath,
        stdio: 'ignore',
      });
    writeFiles(path.join(repoPath, 'src'), FILES);
    writeFiles(path.join(repoPath, 'node_modules'), DEPENDENCY_FILES);
    fs.writeFileSync(path.join(repoPath, '.gitignore'), 'node_modules/\n');
    git('init', '--quiet', '--initial-branch=main');
    git('add', '.');
    git('commit', '--no-gpg-sign', '--quiet', '--message=All');

    const service = new WorktreeService({ worktreesRoot: path.join(dir, 'worktrees'), gitService: new GitService() });
    let count = 0;
    const best = await bestOf(
      5,
      () => timed(() => service.ensureTaskWorktree({ taskId: `s${count++}`, repoPath, baseRef: 'main' })),
      () => timed(() => git('worktree', 'add', '--detach', path.join(dir, `bare${count++}`), 'main')),
    );
    return {
      name: `a worktree of ${FILES} files, with its links`,
      unit: 'ms',
      ...best,
      aim: { ratio: 1.5 },
      note: 'bare: git worktree add --detach',
    };
  });
}
