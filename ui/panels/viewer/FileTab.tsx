// A file of the session in a tab of the work panel.

export interface FileTabProps {
  /** The session's folder. */
  cwd: string | null;
  sessionId: string;
  filePath: string;
  /** Another tab shows: nothing is read. */
  inactive: boolean;
}

export const FileTab = ({ filePath }: FileTabProps) => <p>{filePath}</p>;
