// Asks git what it ignores in the user's checkout.
import path from 'node:path';
import { ask, QUERY_OPTIONS } from '../git/askGit';
import { parsePorcelain } from '../git/gitOutput';
import { runGit } from '../git/runGit';

export interface IgnoredPath {
  /** Relative to the top of the checkout, with forward slashes. */
  entry: string;
  isFolder: boolean;
  /** A folder by rule of a `.gitignore`. Another branch may have other rules, while those of the user count on all. */
  isBranchFolder: boolean;
}

export interface IgnoredPaths {
  /** The top, which may lie above the folder that was asked about. */
  checkout: string;
  /** A folder that a rule names is one entry; one that only holds such files is none. */
  paths: IgnoredPath[];
}

/** Never fails: where git has no answer, nothing is ignored. */
export async function listIgnoredPaths(repoPath: string): Promise<IgnoredPaths> {
  const checkout = (await ask(repoPath, 'rev-parse', '--show-toplevel'))?.replace(/\n$/, '') ?? '';
  const options = ['--ignored=matching', '--untracked-files=normal', '--ignore-submodules=all', '--porcelain=v1', '-z'];
  const names = parsePorcelain((await ask(checkout, 'status', ...options)) ?? '', '')
    // Names that are not UTF-8 cannot be given back to the disk.
    .flatMap(({ index, path: name }) => (index === '!' && !name.includes('\uFFFD') ? name : []));
  const isFolder = (name: string) => name.endsWith('/');
  const rules = await findIgnoreRules(checkout, names.filter(isFolder));
  const isOfBranch = (file = '/') => path.basename(file) === '.gitignore' && !path.isAbsolute(file);
  const paths = names.map((name) => ({
    entry: name.replace(/\/$/, ''),
    isFolder: isFolder(name),
    isBranchFolder: isOfBranch(rules.get(name)),
  }));
  return { checkout, paths };
}

/** For each of the names that the checkout ignores, the file that says so. */
export async function findIgnoreRules(checkout: string, names: string[]): Promise<Map<string, string>> {
  if (names.length === 0) return new Map();
  // The command knows no literal names, and one may begin with a colon.
  const input = names.map((name) => `./${name}`).join('\0');
  const result = await runGit(checkout, ['check-ignore', '--verbose', '-z', '--stdin'], {
    ...QUERY_OPTIONS,
    input,
  }).catch(() => null);
  // Each name comes after its rule's file, line and text.
  const fields = result?.stdout.split('\0') ?? [];
  const rules = new Map<string, string>();
  for (let at = 0; at + 3 < fields.length; at += 4) {
    const [file = '', , rule = '', name = ''] = fields.slice(at, at + 4);
    if (!rule.startsWith('!')) rules.set(name.slice('./'.length), file);
  }
  return rules;
}
