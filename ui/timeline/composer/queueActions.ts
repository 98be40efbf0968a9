// What the user can do with a prompt that waits.
import type { QueuedMessage } from '@/shared/types/session';
import type { SessionStore } from '@/ui/foundation/session/sessionStore';
import { restoreSteerDraft } from '@/ui/foundation/session/steering';
import { useSessionConfigStore } from '@/ui/foundation/sessionConfigStore';
import { submitSteer } from './submitSteer';

/** Sends it into the running turn. It comes back to its place when the agent does not take it. */
export function steerQueued(store: SessionStore, sessionId: string, message: QueuedMessage): void {
  const { sessions, promoteQueuedMessage, restoreQueuedMessage } = store.getState();
  const session = sessions[sessionId];
  if (session?.streamPhase !== 'streaming' || !useSessionConfigStore.getState().steeringSupported) return;
  const index = session.queuedMessages.findIndex(({ id }) => id === message.id);
  const shiftsEditSlot = session.queueEditIndex !== undefined && index < session.queueEditIndex;
  if (!promoteQueuedMessage(sessionId, message.id)) return;
  void submitSteer({
    store,
    sessionId,
    prompt: message.prompt,
    attachments: message.attachments,
    onFailure: () => restoreQueuedMessage(sessionId, message, index, shiftsEditSlot),
  });
}

/** Takes it back into the composer, ahead of what stands there. */
export function editQueued(store: SessionStore, sessionId: string, message: QueuedMessage): void {
  const { sessions, popQueuedMessageForEdit, setDraft, addAttachment } = store.getState();
  const before = sessions[sessionId];
  if (!before || !popQueuedMessageForEdit(sessionId, message.id)) return;
  if (before.draft.trim() !== '') setDraft(sessionId, restoreSteerDraft(before.draft, message.prompt));
  for (const attachment of before.attachments) addAttachment(sessionId, attachment);
}

export const deleteQueued = (store: SessionStore, sessionId: string, message: QueuedMessage): void =>
  store.getState().deleteQueuedMessage(sessionId, message.id);
