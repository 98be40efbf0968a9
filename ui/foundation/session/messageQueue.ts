// Prompts that wait for the running turn to end. The page owns the queue; the main process stores a copy in the
// session's record, so that it survives a restart.
import type { QueuedMessage } from '@/shared/types/session';
import { loggableError } from '../errorMessage';
import { ipc } from '../ipc';
import { selectedSettings } from '../stores/sessionConfigStore';
import { forgetSubmitted } from './drafts';
import { updateKnownSession, updateSession } from './sessionRecord';
import { withRestoredDraft } from './steering';
import type { SessionStoreActions, SessionViewState, StoreAccess } from './types';

/** Stores a queue that has changed. Until the stored one has arrived, it would be lost. */
export function persistQueue({ sessionId, queuedMessages }: SessionViewState, before?: SessionViewState): void {
  if (!before?.isQueueKnown || queuedMessages === before.queuedMessages) return;
  ipc
    .updateQueuedMessages(sessionId, [...queuedMessages])
    .catch((error: unknown) => console.error('[messageQueue] queue persist failed:', loggableError(error)));
}

/** The stored queue arrives with each conversation, but only the first one is newer than the page's. */
export function receiveQueue(store: StoreAccess, sessionId: string, stored: readonly QueuedMessage[] = []): void {
  const { isQueueKnown, queuedMessages = [] } = store.getState().sessions[sessionId] ?? {};
  if (isQueueKnown) return;
  updateSession(store, sessionId, (session) => ({
    ...session,
    isQueueKnown: true,
    isDrainDue: undefined,
    queuedMessages: stored,
  }));
  // These were queued while the session's settings weren't known either.
  for (const message of queuedMessages)
    store.getState().enqueueMessage(sessionId, { ...message, ...selectedSettings(sessionId, message) });
}

const clamped = (index: number, { length }: readonly unknown[]): number => Math.min(Math.max(index, 0), length);

export function messageQueueActions(store: StoreAccess) {
  const { getState } = store;
  const change = (sessionId: string, changes: (session: SessionViewState) => Partial<SessionViewState>): void =>
    updateKnownSession(store, sessionId, (session) => ({ ...session, ...changes(session) }));

  /** Removes an entry. If the entry comes before the remembered edit position, that position moves up by one. */
  function removeFromQueue(
    sessionId: string,
    messageId: string,
    alsoChange: (
      session: SessionViewState,
      message: QueuedMessage,
      index: number,
    ) => Partial<SessionViewState> = () => ({}),
  ): QueuedMessage | undefined {
    const index = getState().sessions[sessionId]?.queuedMessages.findIndex(({ id }) => id === messageId) ?? -1;
    const message = getState().sessions[sessionId]?.queuedMessages[index];
    if (!message) return undefined;
    // Otherwise, the prompt would return to the composer after a reload.
    forgetSubmitted(sessionId, messageId);
    change(sessionId, (session) => {
      const { queuedMessages, queueEditIndex } = session;
      return {
        ...(queueEditIndex !== undefined && index < queueEditIndex && { queueEditIndex: queueEditIndex - 1 }),
        ...alsoChange(session, message, index),
        queuedMessages: queuedMessages.toSpliced(index, 1),
      };
    });
    return message;
  }

  return {
    enqueueMessage: (sessionId, message) =>
      change(sessionId, ({ queuedMessages, queueEditIndex = queuedMessages.length }) => ({
        queuedMessages: queuedMessages.toSpliced(clamped(queueEditIndex, queuedMessages), 0, message),
        queueEditIndex: undefined,
      })),
    deleteQueuedMessage: (sessionId, messageId) => void removeFromQueue(sessionId, messageId),
    promoteQueuedMessage: (sessionId, messageId) => removeFromQueue(sessionId, messageId),
    popQueuedMessageForEdit: (sessionId, messageId) =>
      removeFromQueue(sessionId, messageId, (session, { prompt, attachments }, queueEditIndex) => ({
        ...withRestoredDraft(session, prompt, attachments),
        queueEditIndex,
        draftRecovered: false,
      })),
    restoreQueuedMessage: (sessionId, message, index, editSlotShifted) =>
      change(sessionId, ({ queuedMessages, queueEditIndex }) => {
        if (queuedMessages.some(({ id }) => id === message.id)) return {};
        return {
          queuedMessages: queuedMessages.toSpliced(clamped(index, queuedMessages), 0, message),
          ...(editSlotShifted && queueEditIndex !== undefined && { queueEditIndex: queueEditIndex + 1 }),
        };
      }),
    consumeQueueEditIndex: (sessionId) => change(sessionId, () => ({ queueEditIndex: undefined })),
  } satisfies Partial<SessionStoreActions>;
}
