// The card in which the user answers a question from the agent.
import { memo, useEffect } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { withRestoredDraft } from '@/ui/foundation/session/steering';
import type { ElicitationRequest } from '@/ui/foundation/session/types';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { showToast } from '@/ui/foundation/toast';
import { RequestCard, RequestContent } from '../controls/RequestCard';
import { fadedEdges, useScrollShadow } from '../layout/useScrollShadow';
import { keepAnswerDraft, takeAnswerDraft } from './answerDrafts';
import { ElicitationBody } from './ElicitationBody';

export interface ElicitationProps {
  /** The session to answer for; by default the one on screen. */
  sessionId?: string;
  /** The question to show; by default the session's first one. */
  elicitation?: ElicitationRequest;
}

export const Elicitation = memo(function Elicitation(props: ElicitationProps) {
  const sessionId = useSessionStore((state) => props.sessionId ?? state.activeSessionId);
  const pending = useSessionStore((state) => state.sessions[sessionId ?? '']?.pendingElicitation);
  const elicitation = props.elicitation ?? pending;
  if (!elicitation || !sessionId) return null;
  // The key gives each question a card of its own, so that it opens expanded and without the previous answer.
  return <QuestionCard key={elicitation.id} sessionId={sessionId} elicitation={elicitation} />;
});

/** The ids of all watched questions. Each is watched only once, even if its card is shown repeatedly. */
const watched = new Set<string>();

/**
 * If a question disappears unanswered (it was withdrawn or stopped, or its agent has ended), the answer that the user
 * has typed moves into the composer as a prompt. This can happen while another session is on screen, so the question is
 * watched, not its card.
 */
function rescueAnswer(store: ModeSessionStore, sessionId: string, id: string): void {
  if (watched.has(id)) return;
  watched.add(id);
  const check = (): void => {
    const { sessions, setDraft } = store.getState();
    const session = sessions[sessionId];
    const waiting = [...(session?.pendingElicitations ?? []), ...useSubagentStore.getState().pendingElicitations];
    if (waiting.some((question) => question.id === id)) return;
    for (const stop of watches) stop();
    watched.delete(id);
    // A closed session asks the question again when it is opened.
    if (!session) return;
    const { text = '' } = takeAnswerDraft(id) ?? {};
    if (text.trim() !== '') setDraft(sessionId, withRestoredDraft(session, text, []).draft);
  };
  const watches = [store.subscribe(check), useSubagentStore.subscribe(check)];
}

function QuestionCard({ sessionId, elicitation }: Required<ElicitationProps>) {
  const { id, subagentSessionId } = elicitation;
  const title = showInvisibleCharacters(elicitation.title);
  const store = useSessionStoreRef();
  const { ref, state } = useScrollShadow();
  useEffect(() => rescueAnswer(store, sessionId, id), [store, sessionId, id]);

  const answer = (reply: { value?: string | boolean; cancelled: boolean }) => {
    const draft = takeAnswerDraft(id);
    ipc.elicitationResponse(id, reply).catch((error: unknown) => {
      // The agent is still waiting, so show the question again.
      showToast('error', errorMessage(error));
      if (draft) keepAnswerDraft(id, draft);
      if (subagentSessionId) useSubagentStore.getState().requestElicitation(elicitation);
      else store.getState().applyEvent(elicitation);
    });
    if (subagentSessionId) useSubagentStore.getState().clearElicitation(sessionId, subagentSessionId, id);
    else store.getState().clearElicitation(sessionId, id);
  };

  return (
    <RequestCard role="dialog" aria-label={title} className="flex max-h-[50vh] overflow-hidden">
      <div ref={ref} {...fadedEdges(state)} className="min-w-0 flex-1 overflow-y-auto p-3">
        <RequestContent
          sessionId={sessionId}
          subagentSessionId={subagentSessionId}
          name={`question: ${title}`}
          announcement={title}
          heading={
            <span className="line-clamp-1 font-medium wrap-anywhere whitespace-pre-wrap group-aria-expanded:line-clamp-none">
              {title}
            </span>
          }
        >
          <ElicitationBody
            elicitation={elicitation}
            onSubmit={(value) => answer({ value, cancelled: false })}
            onCancel={() => answer({ cancelled: true })}
          />
        </RequestContent>
      </div>
    </RequestCard>
  );
}
