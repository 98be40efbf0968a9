// Fold the work panel away and bring it back.

interface CollapseButtonProps {
  sessionId: string;
}

export const WorkPanelCollapseButton = ({ sessionId }: CollapseButtonProps) => <p>{sessionId}</p>;
export const WorkPanelExpandButton = ({ sessionId }: CollapseButtonProps) => <p>{sessionId}</p>;
