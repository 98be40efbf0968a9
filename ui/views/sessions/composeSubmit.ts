// From the first prompt of a new session to its answer.
import { useCallback } from 'react';
import type { SessionScope, SessionMeta } from '@/shared/types/session';
import { deriveSessionTitle, isInTerminal } from '@/shared/utils/sessions';
import { currentLaunchProjectId, getProjectStateForTask } from '@/ui/composer/launch/projectState';
import type { NewSessionInput } from '@/ui/composer/newSession';
import { forgetStoredDraft, newSessionDraftId } from '@/ui/foundation/session/drafts';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import type { SessionStoreValues } from '@/ui/foundation/session/types';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { showToast } from '@/ui/foundation/toast';
import { sendPrompt } from '@/ui/timeline/composer/sendPrompt';
import { unfoldProject } from './useSidebarCollapsedSections';

/** For the composer of a mode whose sessions belong to projects. */
export const useComposeSubmit = (scope: SessionScope) =>
  useCallback((input: NewSessionInput) => submitNewSession(scope, input), [scope]);

/** Ends when the session has its prompt. It fails when there is no session to send that to. */
async function submitNewSession(scope: SessionScope, input: NewSessionInput): Promise<void> {
  const store = streamStoreForScope(scope);
  // The composer stays until the prompt can stand in the new session, whatever is told of the tabs meanwhile.
  store.getState().startComposingNew();
  const { projectId } = await getProjectStateForTask(input.projectId);
  const session = await createNewSessionFromInput(input, projectId, scope);
  const { id } = session;
  // Elsewhere the lists stay too: with another filter they would choose another session.
  if (shouldSelectCreatedSession(store.getState(), id, input)) {
    useSessionUiStore.getState().followProject(projectId);
    unfoldProject(scope, projectId);
  }
  seedPromptOnCreate(store, id, input, isInTerminal(session));
}

const createNewSessionFromInput = (
  { attachments, ...input }: NewSessionInput,
  projectId: string,
  scope: SessionScope,
): Promise<SessionMeta> =>
  useSessionDataStore.getState().createAndOpenSession({
    ...input,
    projectId,
    title: deriveSessionTitle(input.firstPrompt),
    scope,
  });

/**
 * Unless the user has opened another session meanwhile, or has turned to another project in the composer: half of what
 * they type for that one would end up in this session.
 */
const shouldSelectCreatedSession = (
  { scope, activeSessionId, isComposingNew }: SessionStoreValues,
  createdId: string,
  { projectId }: NewSessionInput,
): boolean =>
  isComposingNew && projectId !== undefined
    ? currentLaunchProjectId(scope) === projectId
    : isComposingNew || activeSessionId === undefined || activeSessionId === createdId;

/** None when the text does not begin with the prompt, or goes on with its last word. */
const textAfter = (prompt: string, text = ''): string | undefined =>
  text.startsWith(prompt) && !/^[\p{L}\p{N}]/u.test(text.slice(prompt.length))
    ? text.slice(prompt.length).trimStart()
    : undefined;

/**
 * Sends the first prompt of a session in which nothing was said yet, and shows it there. An agent in a terminal begins
 * with it by itself.
 */
export function seedPromptOnCreate(
  store: ModeSessionStore,
  sessionId: string,
  input: NewSessionInput,
  hasTerminal = false,
): void {
  const { firstPrompt, model, permissionMode, attachments, projectId } = input;
  const { scope, sessions, applyEvent, setActiveSession, setDraft, addAttachment, moveDraft } = store.getState();
  // The conversation is known to be empty: nothing of it has to be loaded.
  if (!sessions[sessionId]?.timelineHydrated)
    applyEvent({ type: 'loadMessages', sessionId, messages: [], context: { permissionMode, modelHistory: [] } });
  const config = useSessionConfigStore.getState();
  config.setSessionModel(sessionId, model);
  config.setSessionPermissionMode(sessionId, permissionMode);

  const context = { scope, permissionMode, modelId: model, cwd: '' };
  // The main process keeps the prompt as the session's draft until it is sent. Who opens the session while it is being
  // made finds it in the composer, and may have written on there, sent it, and stopped that again.
  const opened = store.getState().sessions[sessionId];
  const isSent = opened?.timeline.some(({ kind }) => kind === 'user-message');
  if (hasTerminal) {
    if (attachments.length > 0) showToast('warn', 'Attachments are not passed to the TUI.');
  } else if (opened?.draftRecovered) {
    for (const attachment of attachments) addAttachment(sessionId, attachment);
  } else if (!isSent || attachments.length > 0) {
    const added = isSent ? undefined : textAfter(firstPrompt, opened?.draft.trim());
    if (added !== undefined) setDraft(sessionId, added);
    void sendPrompt({ store, sessionId, text: firstPrompt, attachments, context });
  }
  // If the prompt does not even reach the main process, the next page gets it back.
  if (!store.getState().sessions[sessionId]?.draft) forgetStoredDraft(sessionId);
  if (shouldSelectCreatedSession(store.getState(), sessionId, input)) {
    setActiveSession(sessionId);
    const composerId = newSessionDraftId(scope, projectId);
    if (!hasTerminal) {
      // What was typed here meanwhile goes to the session, after what was typed in the session itself.
      moveDraft(sessionId, composerId);
      moveDraft(composerId, sessionId);
    }
    // There is no composer that it could go on in.
    else if (store.getState().sessions[composerId]?.draft)
      showToast('info', 'What you typed meanwhile is kept under "New session".');
  }
}
