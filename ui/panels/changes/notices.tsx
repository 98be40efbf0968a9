// The messages in lists of changed files that are empty or incomplete.
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';

/** `problem` says why git can't open the repository, if there is one. */
export const NoRepositoryNotice = ({ problem }: { problem: string | undefined }) => (
  <PaneNotice className="justify-center-safe overflow-auto whitespace-pre-wrap select-text">
    {problem ?? 'Not a git repository.'}
  </PaneNotice>
);

/**
 * For a list that is `aria-busy` because it still shows the previous scope. Most scopes are read so fast that the list
 * doesn't fade.
 */
export const FADES_WHILE_BUSY = 'aria-busy:opacity-40 aria-busy:transition-opacity aria-busy:delay-300';

export const GapNotice = ({ message }: { message: string }) => (
  <p className="shrink-0 border-b px-3 py-1.5 text-xs text-pretty wrap-anywhere text-attention">{message}</p>
);
