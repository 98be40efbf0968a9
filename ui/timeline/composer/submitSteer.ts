// Sends a prompt into the running turn. Only text can be sent, because the agent's request has no field for
// attachments.
import type { QueuedMessage } from '@/shared/types/session';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { forgetSubmitted, keepSubmitted, type SubmittedPrompt } from '@/ui/foundation/session/drafts';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';

/**
 * Shows the prompt in the conversation immediately. Never rejects. If the agent doesn't accept the prompt, it returns to
 * the composer, or to where `giveBack` puts it.
 */
export async function submitSteer(
  store: ModeSessionStore,
  sessionId: string,
  submitted: SubmittedPrompt,
  giveBack?: () => void,
): Promise<void> {
  const { addUserMessage, dropUndeliverableMessage, applyEvent } = store.getState();
  const { id } = submitted;
  // The agent may repeat the steer without the white space around it. It would then seem unused, and return as well.
  const prompt = submitted.prompt.trim();
  keepSubmitted(sessionId, { ...submitted, prompt });
  const bubbleId = addUserMessage(sessionId, prompt, { steerPending: true });
  let status: string | undefined;
  try {
    ({ status } = await ipc.steer(sessionId, prompt, [], id));
  } catch (error) {
    console.error('[steerSubmit] steer failed:', loggableError(error));
  }
  if (status !== 'injected') {
    dropUndeliverableMessage(sessionId, bubbleId);
    // It waits in the queue again, so it is still unsent.
    if (giveBack) return giveBack();
    applyEvent({ type: 'steerQueueDropped', sessionId, steering: [prompt] });
  }
  forgetSubmitted(sessionId, id);
}

/**
 * Moves a queued prompt into the running turn. If the agent does not accept it, it returns to its place in the queue.
 */
export function steerQueued(store: ModeSessionStore, sessionId: string, message: QueuedMessage): void {
  const { sessions, promoteQueuedMessage, restoreQueuedMessage } = store.getState();
  const session = sessions[sessionId];
  if (session?.streamPhase !== 'streaming' || !useSessionConfigStore.getState().steeringSupported) return;
  if (message.attachments.length > 0) return;
  const index = session.queuedMessages.findIndex(({ id }) => id === message.id);
  const shiftsEditSlot = session.queueEditIndex !== undefined && index < session.queueEditIndex;
  if (!promoteQueuedMessage(sessionId, message.id)) return;
  void submitSteer(store, sessionId, message, () => restoreQueuedMessage(sessionId, message, index, shiftsEditSlot));
}
