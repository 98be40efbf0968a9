// Shows the requests of all subagents. Nobody sees a subagent's own conversation while it works, so the conversation on
// screen shows them, whichever it is. Without a conversation, they float above the page.
import { createPortal } from 'react-dom';
import { cn } from '@/ui/foundation/kit/cn';
import { approvalKey } from '@/ui/foundation/session/prompts';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { REQUESTS_CLASS, useRequestsPlace } from '@/ui/timeline/layout/ComposerCards';
import { Elicitation, PermissionPrompt } from '../sessions/conversation';

export function SubagentRequests() {
  const approvals = useSubagentStore((state) => state.pendingApprovals);
  const questions = useSubagentStore((state) => state.pendingElicitations);
  const place = useRequestsPlace();
  if (approvals.length + questions.length === 0) return null;
  const requests = (
    <aside
      aria-label="Requests from subagents"
      className={
        place
          ? 'contents'
          : cn(
              // The height leaves room for the composer of a new session, which is in the middle of the window.
              'fixed right-4 bottom-4 z-40 max-h-[max(13rem,50vh-9rem)] w-[min(32rem,calc(100vw-2rem))]',
              'gap-2 overflow-y-auto overscroll-contain',
              REQUESTS_CLASS,
            )
      }
    >
      {approvals.map((approval) => (
        <PermissionPrompt
          key={JSON.stringify([approval.sessionId, approval.subagentSessionId, approvalKey(approval)])}
          sessionId={approval.sessionId}
          approval={approval}
        />
      ))}
      {questions.map((question) => (
        <Elicitation key={question.id} sessionId={question.sessionId ?? undefined} elicitation={question} />
      ))}
    </aside>
  );
  return place ? createPortal(requests, place) : requests;
}
