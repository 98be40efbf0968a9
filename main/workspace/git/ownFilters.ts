// A repository's own settings can define filters: programs through which git passes files before it compares them.
import { QUERY_OPTIONS } from './askGit';
import { runGitStrict } from './runGit';

const OWN_SCOPES = ['local', 'worktree'];

/** Options that turn these filters off. Those that the user has set up for all repositories still run. */
export async function withoutOwnFilters(cwd: string): Promise<string[]> {
  const list = await runGitStrict(cwd, ['config', '--show-scope', '--name-only', '-z', '--list'], QUERY_OPTIONS);
  const fields = list.split('\0');
  const keys = fields.filter((_key, index) => index % 2 === 1 && OWN_SCOPES.includes(fields[index - 1]!));
  const names = new Set(keys.flatMap((key) => /^filter\.(.*)\.[^.]+$/s.exec(key)?.[1] ?? []));
  return [...names].flatMap((name) => {
    // Git would take the rest for the value, and the filter would run.
    if (name.includes('=')) throw new Error(`The repository has a filter that cannot be turned off: ${name}`);
    return ['clean=', 'process=', 'required=false'].flatMap((setting) => ['-c', `filter.${name}.${setting}`]);
  });
}
