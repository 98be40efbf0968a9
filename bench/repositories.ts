// Creates git repositories for measurements.
import { execFileSync } from 'node:child_process';

export function git(cwd: string, ...args: string[]): void {
  const author = ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.invalid'];
  execFileSync('git', [...author, ...args], { cwd, stdio: 'ignore' });
}

/** Turns the folder into a repository whose branch `main` contains all of its files. */
export function commitFolder(folder: string): void {
  git(folder, 'init', '--quiet', '--initial-branch=main');
  git(folder, 'add', '.');
  git(folder, 'commit', '--no-gpg-sign', '--quiet', '--message=All');
}
