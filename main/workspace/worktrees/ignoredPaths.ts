// Lists what git ignores in the user's checkout.
import path from 'node:path';
import { ask, QUERY_OPTIONS } from '../git/askGit';
import { parsePorcelain } from '../git/gitOutput';
import { runGit } from '../git/runGit';

export interface IgnoredPath {
  /** Relative to the top of the checkout, with forward slashes. */
  entry: string;
  isFolder: boolean;
  /**
   * The folder is ignored by a `.gitignore`, which may differ on other branches. The user's own rules apply to all
   * branches.
   */
  isBranchFolder: boolean;
}

export interface IgnoredPaths {
  /** The top of the checkout, which may be above the given folder. */
  checkout: string;
  /** A folder that is ignored itself is one entry. A folder that only contains ignored files isn't listed. */
  paths: IgnoredPath[];
}

/** Never throws. If git can't answer, nothing counts as ignored. */
export async function listIgnoredPaths(repoPath: string): Promise<IgnoredPaths> {
  const checkout = (await ask(repoPath, 'rev-parse', '--show-toplevel'))?.replace(/\n$/, '') ?? '';
  const options = ['--ignored=matching', '--untracked-files=normal', '--ignore-submodules=all', '--porcelain=v1', '-z'];
  const ignored = parsePorcelain((await ask(checkout, 'status', ...options)) ?? '', '')
    // Names that are not UTF-8 can't be converted back to the original bytes.
    .flatMap(({ index, path: name }) => (index === '!' && !name.includes('\uFFFD') ? name : []));
  const parent = (name: string) => `${path.dirname(name)}/`;
  const ownRules = new Map(ignored.filter((name) => name.endsWith('/.gitignore')).map((file) => [parent(file), file]));
  // A rule such as "env/*" ignores a whole Python environment. With one such as "bin/", the user's own files may be
  // beside the environment's.
  const contents = ignored.flatMap((name) => (/env\/bin\/$/i.test(name) ? `${parent(name)}a` : []));
  const environments = new Set([...(await findIgnoreRules(checkout, contents)).keys()].map(parent));
  // Some tools create folders that ignore themselves, and some projects have a rule such as "node_modules/*". Git only
  // lists what these folders contain.
  const isWhole = (folder: string) =>
    ownRules.has(folder) || environments.has(folder) || path.basename(folder) === 'node_modules';
  const names = [...new Set(ignored.map((name) => (isWhole(parent(name)) ? parent(name) : name)))];
  const isFolder = (name: string) => name.endsWith('/');
  const rules = new Map([...(await findIgnoreRules(checkout, names.filter(isFolder))), ...ownRules]);
  const isOfBranch = (file = '/') => path.basename(file) === '.gitignore' && !path.isAbsolute(file);
  const paths = names.map((name) => ({
    entry: name.replace(/\/$/, ''),
    isFolder: isFolder(name),
    isBranchFolder: isOfBranch(rules.get(name)),
  }));
  return { checkout, paths };
}

/** Returns the ignored names, each with the file that contains the rule. */
export async function findIgnoreRules(checkout: string, names: string[]): Promise<Map<string, string>> {
  if (names.length === 0) return new Map();
  // This command can't take names literally, and a name may begin with a colon.
  const input = names.map((name) => `./${name}`).join('\0');
  const result = await runGit(checkout, ['check-ignore', '--verbose', '-z', '--stdin'], {
    ...QUERY_OPTIONS,
    input,
  }).catch(() => null);
  // In the output, each name follows the file, line and text of its rule.
  const fields = result?.stdout.split('\0') ?? [];
  const rules = new Map<string, string>();
  for (let at = 0; at + 3 < fields.length; at += 4) {
    const [file = '', , rule = '', name = ''] = fields.slice(at, at + 4);
    if (!rule.startsWith('!')) rules.set(name.slice('./'.length), file);
  }
  return rules;
}
