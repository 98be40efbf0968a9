// Prompts that wait for the running turn to end. The page owns the queue; the main process stores a copy in the
// session's record, so that it survives a restart.
import type { StoreApi } from 'zustand';
import type { QueuedMessage } from '@/shared/types/session';
import { loggableError } from '../errorMessage';
import { ipc } from '../ipc';
import { forgetSubmitted } from './drafts';
import { updateKnownSession } from './sessionRecord';
import { withRestoredDraft } from './steering';
import type { SessionStoreActions, SessionStoreState, SessionViewState } from './types';

export type StoreAccess = Pick<StoreApi<SessionStoreState>, 'getState' | 'setState'>;

/**
 * The latest queue that this page has made, by session. It is newer than any stored copy that arrives with a
 * conversation.
 */
const ownQueues = new Map<string, readonly QueuedMessage[]>();

export const isOwnQueue = (sessionId: string): boolean => ownQueues.has(sessionId);

export function persistQueue(sessionId: string, queue: readonly QueuedMessage[]): void {
  ownQueues.set(sessionId, queue);
  ipc
    .updateQueuedMessages(sessionId, [...queue])
    .catch((error: unknown) => console.error('[messageQueue] queue persist failed:', loggableError(error)));
}

const clamped = (index: number, { length }: readonly unknown[]): number => Math.min(Math.max(index, 0), length);

type QueueActions = Pick<
  SessionStoreActions,
  | 'enqueueMessage'
  | 'deleteQueuedMessage'
  | 'popQueuedMessageForEdit'
  | 'promoteQueuedMessage'
  | 'restoreQueuedMessage'
  | 'consumeQueueEditIndex'
>;

export function messageQueueActions({ getState, setState }: StoreAccess): QueueActions {
  function changeQueue(
    sessionId: string,
    change: (
      session: SessionViewState,
    ) => (Partial<SessionViewState> & Pick<SessionViewState, 'queuedMessages'>) | undefined,
  ): void {
    const session = getState().sessions[sessionId];
    const changes = session && change(session);
    if (!changes) return;
    setState((state) => updateKnownSession(state, sessionId, (current) => ({ ...current, ...changes })));
    persistQueue(sessionId, changes.queuedMessages);
  }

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
    changeQueue(sessionId, (session) => {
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
      changeQueue(sessionId, ({ queuedMessages, queueEditIndex = queuedMessages.length }) => ({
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
      changeQueue(sessionId, ({ queuedMessages, queueEditIndex }) => {
        if (queuedMessages.some(({ id }) => id === message.id)) return undefined;
        return {
          queuedMessages: queuedMessages.toSpliced(clamped(index, queuedMessages), 0, message),
          ...(editSlotShifted && queueEditIndex !== undefined && { queueEditIndex: queueEditIndex + 1 }),
        };
      }),
    consumeQueueEditIndex: (sessionId) =>
      setState((state) =>
        updateKnownSession(state, sessionId, (session) =>
          session.queueEditIndex === undefined ? session : { ...session, queueEditIndex: undefined },
        ),
      ),
  };
}
