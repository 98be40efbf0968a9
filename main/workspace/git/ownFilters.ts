// A repository's own settings can define filters: programs that git runs on files before it compares them.
import { QUERY_OPTIONS } from './askGit';
import { runGitStrict } from './runGit';

const OWN_SCOPES = ['local', 'worktree'];

/**
 * Returns options that turn off the repository's own filters. Those that the user has configured for all repositories
 * still run.
 */
export async function withoutOwnFilters(cwd: string): Promise<string[]> {
  const list = await runGitStrict(cwd, ['config', '--show-scope', '--name-only', '-z', '--list'], QUERY_OPTIONS);
  const fields = list.split('\0');
  const keys = fields.filter((_key, index) => index % 2 === 1 && OWN_SCOPES.includes(fields[index - 1]!));
  const names = new Set(keys.flatMap((key) => /^filter\.(.*)\.[^.]+$/s.exec(key)?.[1] ?? []));
  return [...names].flatMap((name) => {
    // Git would read the rest of such a name as the value, and the filter would run.
    if (name.includes('=')) throw new Error(`The repository has a filter that can't be turned off: ${name}`);
    return ['clean=', 'process=', 'required=false'].flatMap((setting) => ['-c', `filter.${name}.${setting}`]);
  });
}
