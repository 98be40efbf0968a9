// Sends a prompt into the running turn. Only text can be sent, because the agent's request has no field for
// attachments.
import type { QueuedMessage } from '@/shared/types/session';
import { sameSteerText } from '@/shared/utils/imageReferences';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { forgetSubmitted, keepSubmitted } from '@/ui/foundation/session/drafts';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';

interface Steer {
  store: ModeSessionStore;
  sessionId: string;
  prompt: string;
  /** Called when the agent has accepted the prompt and the conversation shows it. */
  onInjected?(): void;
  /** Called if the agent has not accepted the prompt. Nothing has changed then. */
  onFailure?(): void;
}

/** Never rejects. */
export async function submitSteer({ store, sessionId, prompt, onInjected, onFailure }: Steer): Promise<void> {
  const { trackSteerSubmit, dropSteerSubmit, addUserMessage } = store.getState();
  trackSteerSubmit(sessionId, prompt);
  let status: string | undefined;
  try {
    ({ status } = await ipc.steer(sessionId, prompt, []));
  } catch (error) {
    console.error('[steerSubmit] steer failed:', loggableError(error));
  }
  if (status !== 'injected') {
    dropSteerSubmit(sessionId, prompt);
    onFailure?.();
    return;
  }
  const session = store.getState().sessions[sessionId];
  const isThis = (text: string) => sameSteerText(text, prompt);
  const wasStopped = session?.streamPhase === 'cancelling' && !session.pendingSteerAcks.some(isThis);
  // The steer was withdrawn during the request. Its text returns to the composer by itself.
  if (wasStopped || session?.droppedSteerSubmissions.some(isThis)) {
    dropSteerSubmit(sessionId, prompt);
    return;
  }
  addUserMessage(sessionId, prompt, { steerPending: true });
  onInjected?.();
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
  keepSubmitted(sessionId, message);
  void submitSteer({
    store,
    sessionId,
    prompt: message.prompt,
    onFailure: () => restoreQueuedMessage(sessionId, message, index, shiftsEditSlot),
  }).then(() => {
    const queue = store.getState().sessions[sessionId]?.queuedMessages;
    if (!queue?.some(({ id }) => id === message.id)) forgetSubmitted(sessionId, message.id);
  });
}
