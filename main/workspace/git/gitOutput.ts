// Parses the output of git commands, and the addresses of remotes.
import {
  type BranchDrift,
  type BranchesInfo,
  GIT_OUTPUT_CUT_MARK,
  type GitFileStatus,
  type GitLogEntry,
} from '@/shared/types/git';

/**
 * Splits output in which each record ends with `end`. If the output was cut off, its incomplete last record is left
 * out.
 */
function records(output: string, end: string): string[] {
  const kept = output.endsWith(GIT_OUTPUT_CUT_MARK) ? output.slice(0, -GIT_OUTPUT_CUT_MARK.length) : output;
  return kept.split(end).slice(0, -1);
}

/**
 * Parses `status --porcelain=v1 -z`, which doesn't quote names. Its paths start at the top of the repository, so
 * `folder`, which ends with a slash, is removed from them.
 */
export function parsePorcelain(output: string, folder: string): GitFileStatus[] {
  const files: GitFileStatus[] = [];
  const entries = records(output, '\0').values();
  for (const entry of entries) {
    const [index = ' ', working = ' '] = entry;
    const path = entry.slice('XY '.length + folder.length);
    const isMoved = /[RC]/.test(index + working);
    const oldPath = isMoved && entries.next().value?.slice(folder.length);
    if (path) files.push({ path: oldPath ? `${oldPath} -> ${path}` : path, index, working });
  }
  return files;
}

export const LOG_FORMAT = '%h%x1f%s%x1f%an%x1f%ar';

export const parseLog = (output: string): GitLogEntry[] =>
  records(output, '\n').map((line) => {
    const [hash = '', message = '', author = '', time = ''] = line.split('\x1f');
    return { hash, message, author, time };
  });

export const BRANCH_FORMAT = '%(refname:short)%00%(upstream:short)%00%(upstream:track)';

export function parseBranchUpstreams(
  output: string,
): Pick<BranchesInfo, 'branches' | 'upstreamByBranch' | 'driftByBranch'> {
  const branches = records(output, '\n').map((line) => {
    const [name = '', upstream = '', track = ''] = line.split('\0');
    return { name, upstream, drift: parseUpstreamTrack(track) };
  });
  const followers = branches.filter(({ upstream }) => upstream !== '');
  return {
    branches: branches.map(({ name }) => name),
    upstreamByBranch: Object.fromEntries(
      followers.filter(({ drift }) => !drift.gone).map(({ name, upstream }) => [name, upstream]),
    ),
    driftByBranch: Object.fromEntries(followers.map(({ name, drift }) => [name, drift])),
  };
}

/** Parses "[ahead 1, behind 2]", "[gone]" or an empty text. */
function parseUpstreamTrack(track: string): BranchDrift {
  const count = (word: string) => Number(new RegExp(`${word} (\\d+)`).exec(track)?.[1] ?? 0);
  return { ahead: count('ahead'), behind: count('behind'), ...(track.includes('gone') && { gone: true }) };
}

export const REMOTE_BRANCH_FORMAT = '%(refname:short)%00%(symref)';

/** Leaves out references that only point to another one, such as a remote's HEAD. */
export const parseRemoteBranches = (output: string): string[] =>
  records(output, '\n')
    .map((line) => line.split('\0'))
    .flatMap(([name = '', target]) => (target ? [] : [name]));

/** Returns "owner/repository" for `https://host/owner/repository.git` or `git@host:owner/repository`. */
export function parseRemoteToOwnerRepo(url: string): string | null {
  const address = url.trim().replace(/\.git$/i, '');
  // Addresses with a scheme are tried first, because their port is not part of the path.
  const match = /^[a-z][a-z\d+.-]*:\/\/[^/]+\/(.+)$/i.exec(address) ?? /^[^@\s]+@[^:\s]+:(.+)$/.exec(address);
  return match?.[1] ?? null;
}
