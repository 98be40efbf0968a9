// Shows the requests of subagents. Nobody sees a subagent's own conversation while it works, so its requests float
// above the page, whichever conversation is on screen.
import { cn } from '@/ui/foundation/kit/cn';
import { approvalKey } from '@/ui/foundation/session/prompts';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { occupyCorner } from '@/ui/timeline/layout/cornerRoom';
import { Elicitation, PermissionPrompt } from '../sessions/conversation';

export function SubagentRequests() {
  const approvals = useSubagentStore((state) => state.pendingApprovals);
  const questions = useSubagentStore((state) => state.pendingElicitations);
  if (approvals.length + questions.length === 0) return null;
  return (
    <aside
      ref={occupyCorner}
      aria-label="Requests of subagents"
      className={cn(
        // The height is limited so that the composer's Stop button stays reachable, however many requests there are.
        'fixed right-4 bottom-4 z-40 flex max-h-[max(11rem,80vh-15rem)]',
        'w-[min(32rem,calc(100vw-2rem))] flex-col gap-2 overflow-y-auto overscroll-contain',
      )}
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
}
