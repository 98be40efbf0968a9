// Sends a prompt that starts a turn, and returns it to the composer if no turn starts.
import type { FileAttachment } from '@/shared/types/attachment';
import type { SendContext, SendOutcome } from '@/shared/types/message';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { closeDrainWindow, holdsDrainWindow, isDraining, openDrainWindow } from '@/ui/foundation/session/drainWindows';
import { forgetSubmitted } from '@/ui/foundation/session/drafts';
import { buildMessageInput } from '@/ui/foundation/session/messageInput';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { lastTimelineMessageId } from '@/ui/foundation/session/timelineRows';
import { useSessionConfigStore, type ModelTurnPair } from '@/ui/foundation/stores/sessionConfigStore';
import { runAfterModelSync } from './modelSync';

export interface PromptToSend {
  store: ModeSessionStore;
  sessionId: string;
  text: string;
  attachments: readonly FileAttachment[];
  context: SendContext;
  /** The id that the prompt had in its composer. */
  promptId: string;
  /** Defaults to the context's model without a thinking level. */
  modelTurnPair?: ModelTurnPair;
}

/**
 * Shows the user's message immediately and sends it. Resolves when its turn has ended, which may take minutes, and
 * never rejects. If the prompt started no turn, it returns to the session's composer with its attachments.
 */
export async function sendPrompt({
  store,
  sessionId,
  text,
  attachments,
  context,
  promptId,
  modelTurnPair,
}: PromptToSend): Promise<void> {
  const { addUserMessage, recoverBouncedDraft, restartQueueDrain, applyEvent } = store.getState();
  const { noteModelTurnSubmitted, discardModelTurnSubmission } = useSessionConfigStore.getState();
  const pair = modelTurnPair ?? { modelId: context.modelId, thinkingLevel: null };

  addUserMessage(sessionId, text, { attachments });
  const bubbleId = lastTimelineMessageId(store.getState().sessions[sessionId]);
  noteModelTurnSubmitted(sessionId, pair);
  // This "drain window" stays open until the turn begins. Queued prompts wait until then.
  const window = openDrainWindow(sessionId, { id: promptId, prompt: text, attachments });
  const returnToComposer = () => {
    discardModelTurnSubmission(sessionId, pair);
    recoverBouncedDraft(sessionId, { prompt: text, attachments, bubbleId });
    forgetSubmitted(sessionId, promptId);
  };

  let outcome: SendOutcome | undefined;
  let failure: unknown;
  try {
    const send = () => ipc.send(buildMessageInput(text, attachments), context, sessionId);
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
