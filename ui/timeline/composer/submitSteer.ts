// A prompt that joins the running turn.
import type { FileAttachment } from '@/shared/types/attachment';
import { sameSteerText } from '@/shared/utils/imageReferences';
import { ipc } from '@/ui/foundation/ipc';
import type { SessionStore } from '@/ui/foundation/session/sessionStore';

interface Steer {
  store: SessionStore;
  sessionId: string;
  prompt: string;
  attachments: readonly FileAttachment[];
  /** It has its place in the conversation. */
  onInjected?(): void;
  /** The agent did not take it; nothing has changed. */
  onFailure?(): void;
}

/** Never fails. */
export async function submitSteer({ store, sessionId, prompt, attachments, onInjected, onFailure }: Steer): Promise<void> {
  const { trackSteerSubmit, dropSteerSubmit, addUserMessage } = store.getState();
  trackSteerSubmit(sessionId, prompt);
  let status: string | undefined;
  try {
    ({ status } = await ipc.steer(sessionId, prompt, [...attachments]));
  } catch (error) {
    console.error('[steerSubmit] steer failed:', error);
  }
  if (status !== 'injected') {
    dropSteerSubmit(sessionId, prompt);
    onFailure?.();
    return;
  }
  const session = store.getState().sessions[sessionId];
  const wasDropped = session?.droppedSteerSubmissions.some((dropped) => sameSteerText(dropped, prompt));
  // Taken back meanwhile: the text returns to the composer by itself.
  if (session?.streamPhase === 'cancelling' || wasDropped) {
    dropSteerSubmit(sessionId, prompt);
    return;
  }
  addUserMessage(sessionId, prompt, { steerPending: true, attachments });
  onInjected?.();
}
