// Sends a prompt that starts a turn, and returns it to the composer if no turn starts.
import type { SendContext, SendOutcome } from '@/shared/types/message';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { closeDrainWindow, holdsDrainWindow, isDraining, openDrainWindow } from '@/ui/foundation/session/drainWindows';
import { forgetSubmitted, type SubmittedPrompt } from '@/ui/foundation/session/drafts';
import { buildMessageInput } from '@/ui/foundation/session/messageInput';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { selectedSettings, useSessionConfigStore, type ModelTurnPair } from '@/ui/foundation/stores/sessionConfigStore';
import { runAfterModelSync } from './modelSync';

/**
 * Shows the user's message immediately and sends it. Resolves when its turn has ended, which may take minutes, and
 * never rejects. If the prompt started no turn, it returns to the session's composer with its attachments.
 */
export async function sendPrompt(
  store: ModeSessionStore,
  sessionId: string,
  submitted: SubmittedPrompt,
  context: SendContext,
  pair: ModelTurnPair,
): Promise<void> {
  const { id, prompt, attachments } = submitted;
  const { addUserMessage, recoverBouncedDraft, restartQueueDrain, applyEvent } = store.getState();
  const { noteModelTurnSubmitted, discardModelTurnSubmission } = useSessionConfigStore.getState();

  const bubbleId = addUserMessage(sessionId, prompt, { attachments });
  noteModelTurnSubmitted(sessionId, pair);
  // This "drain window" stays open until the turn begins. Queued prompts wait until then.
  const window = openDrainWindow(sessionId, submitted);
  const returnToComposer = () => {
    discardModelTurnSubmission(sessionId, pair);
    recoverBouncedDraft(sessionId, { prompt, attachments, bubbleId });
    forgetSubmitted(sessionId, id);
  };

  let outcome: SendOutcome | undefined;
  let failure: unknown;
  try {
    const send = () => {
      const latest = { ...context, ...selectedSettings(sessionId, context) };
      return ipc.send(buildMessageInput(id, prompt, attachments), latest, sessionId);
    };
    outcome = (await runAfterModelSync(sessionId, send)) ?? 'refused';
  } catch (error) {
    failure = error;
  }
  const hasBegun = !holdsDrainWindow(sessionId, window);
  if (!hasBegun) closeDrainWindow(sessionId);

  if (outcome === undefined) {
    console.error(`[composer] sending to session ${sessionId} failed:`, loggableError(failure));
    if (!hasBegun) returnToComposer();
    // No event will report the end of this turn, so report it here, unless the next turn is already starting.
    if (!isDraining(sessionId)) applyEvent({ type: 'error', sessionId, text: errorMessage(failure) });
  } else if (outcome !== 'delivered') {
    returnToComposer();
    if (outcome === 'unsendable') restartQueueDrain(sessionId);
  }
}
