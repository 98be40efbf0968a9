// The changed files as a list that leads to each one's change.

export interface ChangesPanelListProps {
  sessionId: string;
  cwd: string;
}

export const ChangesPanelList = ({ cwd }: ChangesPanelListProps) => <p>{cwd}</p>;
