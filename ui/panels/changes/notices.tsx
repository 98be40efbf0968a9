// The messages in lists of changed files that are empty or incomplete.

export const NOT_A_REPOSITORY = 'Not a git repository.';

export const GapNotice = ({ message }: { message: string }) => (
  <p className="shrink-0 border-b px-3 py-1.5 text-xs text-pretty wrap-anywhere text-attention">{message}</p>
);
