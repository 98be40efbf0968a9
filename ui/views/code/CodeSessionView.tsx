// An open code session: its header, and its conversation with the work panel beside it.
import type { SessionMeta } from '@/shared/types/session';
import { useWorktreeCwd } from '@/ui/components/workspace/useWorktreeCwd';
import { SessionInfoShell } from '../sessions/SessionInfoShell';
import { WorkPanelSplit } from '../sessions/WorkPanelSplit';
import { CodeChatPanel } from './CodeChatPanel';

interface CodeSessionProps {
  session: SessionMeta;
}

export function CodeSessionInfoRow({ session }: CodeSessionProps) {
  const { cwd } = useWorktreeCwd(session);
  return <SessionInfoShell title={session.title} sessionPath={cwd} />;
}

export const CodeSessionSplitView = ({ session }: CodeSessionProps) => (
  <WorkPanelSplit
    session={session}
    storageKeyPrefix="vexel.codeview"
    defaultWidth={900}
    conversationMinWidth={480}
    keepsDivider
  >
    <CodeChatPanel key={session.id} session={session} />
  </WorkPanelSplit>
);
