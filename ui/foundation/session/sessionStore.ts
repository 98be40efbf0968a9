// The page's live view of its sessions, with one store for each mode. The main process owns the sessions; its events
// update the stores through `applyEvent`.
import { create, type StoreApi, type UseBoundStore } from 'zustand';
import type { FileAttachment } from '@/shared/types/attachment';
import type { SessionScope } from '@/shared/types/session';
import { attachmentKey } from '@/shared/utils/attachments';
import { useSessionConfigStore } from '../stores/sessionConfigStore';
import { findSessionByAnyId } from '../stores/sessionDataStore';
import { applySessionEvent } from './applyEvent';
import { rememberDismissal } from './dismissedErrors';
import { withArrival, withAttachment } from './draftAttachments';
import { keepDraft, lateDrafts, latestDraft, movePromptId, newSessionDraftId, unsentDraftIds } from './drafts';
import { firstPromptActions } from './firstPrompts';
import { messageQueueActions, persistQueue } from './messageQueue';
import { approvalKey, withoutApprovals, withoutElicitations } from './prompts';
import { queueDrainActions } from './queueDrain';
import { rowSubscriptions, type SubscribeToRow } from './rowSubscriptions';
import { hasDraft, updateKnownSession, updateSession, withSession } from './sessionRecord';
import { withBouncedDraft, withMovedDraft, withRestoredDraft, withUserMessage } from './steering';
import { withoutMessages } from './timelineRows';
import { withCompactionFailure } from './turnProblems';
import type { SessionStoreState, SessionViewState } from './types';

export type ModeSessionStore = UseBoundStore<StoreApi<SessionStoreState>> & { subscribeToRow: SubscribeToRow };

export function createSessionStore(scope: SessionScope): ModeSessionStore {
  const store = create<SessionStoreState>()((setState, getState) => {
    const access = { setState, getState };
    /** Changes a session that the store contains. Nothing happens if `apply` returns the record unchanged. */
    const change = (sessionId: string, apply: (session: SessionViewState) => SessionViewState) =>
      updateKnownSession(access, sessionId, apply);

    return {
      scope,
      // Loads all drafts for new sessions, so that the composer can find unsent ones of other projects.
      sessions: unsentDraftIds(newSessionDraftId(scope, '')).reduce((sessions, id) => withSession(sessions, id), {}),
      openIds: [],
      streamingSessionIds: [],
      isComposingNew: false,
      firstPrompts: [],

      ...firstPromptActions(access),
      ...messageQueueActions(access),
      ...queueDrainActions(access),

      // Creates the record immediately, so that text and attachments can be added before the session has loaded.
      setActiveSession: (sessionId, { fallback = false } = {}) =>
        setState(({ sessions }) =>
          sessionId
            ? {
                activeSessionId: sessionId,
                fallbackSessionId: fallback ? sessionId : undefined,
                isComposingNew: false,
                sessions: withSession(sessions, sessionId),
              }
            : { activeSessionId: undefined, fallbackSessionId: undefined },
        ),

      setDraft: (sessionId, text) => {
        // The text may arrive before the session does. Its record is then created with this draft.
        if (!getState().sessions[sessionId]) keepDraft(sessionId, { ...latestDraft(sessionId), draft: text });
        change(sessionId, (session) => ({
          ...session,
          draft: text,
          ...(text.trim() === '' && { draftRecovered: false }),
        }));
      },
      addAttachment: (sessionId, attachment) => change(sessionId, (session) => withAttachment(session, attachment)),
      settleAttachment: (id, arrival) => {
        const isArriving = ({ path }: FileAttachment) => path === id;
        const session = Object.values(getState().sessions).find(({ attachments }) => attachments.some(isArriving));
        if (session) change(session.sessionId, (record) => withArrival(record, id, arrival));
      },
      removeAttachment: (sessionId, key) =>
        change(sessionId, (session) => {
          const attachments = session.attachments.filter((attachment) => attachmentKey(attachment) !== key);
          return attachments.length === session.attachments.length ? session : { ...session, attachments };
        }),
      discardDraft: (sessionId) => {
        getState().setDraft(sessionId, '');
        change(sessionId, (session) => ({ ...session, attachments: [], choices: undefined }));
      },
      moveDraft: (fromId, toId) => {
        const from = getState().sessions[fromId];
        if (!from || !hasDraft(from)) return;
        if (!hasDraft(latestDraft(toId))) movePromptId(fromId, toId);
        updateSession(access, toId, (session) => withMovedDraft(session, from));
        change(fromId, (session) => ({ ...session, draft: '', attachments: [] }));
      },
      choose: (draftId, choices) =>
        change(draftId, (session) => ({ ...session, choices: { ...session.choices, ...choices } })),

      addUserMessage: (sessionId, text, options) => {
        updateSession(access, sessionId, (session) => withUserMessage(session, text, options));
        return getState().sessions[sessionId]!.timeline.at(-1)!.id;
      },
      dropUndeliverableMessage: (sessionId, messageId) =>
        change(sessionId, (session) =>
          messageId && session.messages.has(messageId)
            ? { ...withoutMessages(session, [messageId]), awaitingResponse: false }
            : session,
        ),
      recoverBouncedDraft: (sessionId, bounced) => change(sessionId, (session) => withBouncedDraft(session, bounced)),

      clearApproval: (sessionId, key) =>
        change(sessionId, (session) =>
          withoutApprovals(session, (request) =>
            key === undefined ? request === session.pendingApproval : approvalKey(request) === key,
          ),
        ),
      clearElicitation: (sessionId, requestId) =>
        change(sessionId, (session) => {
          const answered = requestId ?? session.pendingElicitation?.id;
          return withoutElicitations(session, ({ id }) => id === answered);
        }),

      setTodosCollapsed: (sessionId, todosCollapsed) =>
        change(sessionId, (session) => ({ ...session, todosCollapsed })),
      dismissError(sessionId) {
        rememberDismissal(sessionId);
        change(sessionId, (session) =>
          session.error ? { ...session, error: undefined, errorDismissed: true } : session,
        );
      },
      setPendingCompaction: (sessionId, pending) =>
        change(sessionId, (session) => ({
          ...session,
          pendingCompaction: pending ? { startedAt: Date.now() } : undefined,
        })),
      setCompactionFailure: (sessionId, text) => change(sessionId, (session) => withCompactionFailure(session, text)),
      markCompactionAbortRequested: (sessionId) =>
        change(sessionId, (session) => ({ ...session, compactionAbortRequested: true })),
      setRatedSentiment: (sessionId, messageId, ratedSentiment) =>
        change(sessionId, (session) => {
          const message = session.messages.get(messageId);
          if (session.ratableMessageId !== messageId || message?.role !== 'assistant') return session;
          return { ...session, messages: session.messages.with(messageId, { ...message, ratedSentiment }) };
        }),

      applyEvent: (event) => applySessionEvent(access, event),
    };
  });
  const { hydrateSession } = useSessionConfigStore.getState();
  store.subscribe(({ sessions }, before) => {
    if (sessions === before.sessions) return;
    for (const [id, session] of Object.entries(sessions)) {
      const previous = before.sessions[id];
      if (session === previous) continue;
      keepDraft(id, session);
      persistQueue(session, previous);
      // The conversation brings the session's settings, but the user may send a prompt before it arrives. The list of
      // sessions already has the permission mode.
      if (!previous) hydrateSession(id, findSessionByAnyId(id) ?? {}, { preserveExisting: true });
    }
  });
  void lateDrafts.then((prompts) => {
    for (const { composer, text, attachments } of prompts) {
      if (!composer.startsWith(newSessionDraftId(scope, '')) && !store.getState().sessions[composer]) continue;
      updateSession(store, composer, (session) => withRestoredDraft(session, text, attachments));
    }
    for (const [id, session] of Object.entries(store.getState().sessions)) keepDraft(id, session);
  });
  return Object.assign(store, { subscribeToRow: rowSubscriptions(store) });
}

export const useChatStore = createSessionStore('chat');
export const useDesignSessionStore = createSessionStore('design');
export const useCodeSessionStore = createSessionStore('code');
