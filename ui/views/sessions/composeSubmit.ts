// Starts a new session: creates it, selects it and sends the first prompt.
import { useCallback } from 'react';
import type { SessionScope, SessionMeta } from '@/shared/types/session';
import { deriveSessionTitle, isInTerminal } from '@/shared/utils/sessions';
import { currentLaunchProjectId, getProjectStateForTask } from '@/ui/composer/launch/projectState';
import type { NewSessionInput } from '@/ui/composer/newSession';
import { firstPromptId, newSessionDraftId, takePromptId } from '@/ui/foundation/session/drafts';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import type { SessionStoreValues } from '@/ui/foundation/session/types';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { showToast } from '@/ui/foundation/toast';
import { changeModel } from '@/ui/timeline/composer/nextTurn';
import { sendPrompt } from '@/ui/timeline/composer/sendPrompt';
import { unfoldProject } from './useSidebarCollapsedSections';

/** The submit handler for the composer of a mode whose sessions belong to projects. */
export const useComposeSubmit = (scope: SessionScope) =>
  useCallback((input: NewSessionInput) => submitNewSession(scope, input), [scope]);

/** Resolves like `seedPromptOnCreate`. Rejects if the session could not be created. */
async function submitNewSession(scope: SessionScope, input: NewSessionInput): Promise<string | undefined> {
  const store = streamStoreForScope(scope);
  // Keep the composer until the new session can show the prompt, even if events about the tabs arrive in the meantime.
  store.getState().startComposingNew();
  const { projectId } = await getProjectStateForTask(input.projectId);
  const session = await createNewSessionFromInput(input, projectId, scope);
  const { id } = session;
  // If the user has moved on, leave the project filter alone: changing it would select another session.
  if (shouldSelectCreatedSession(store.getState(), id, input)) {
    useSessionUiStore.getState().followProject(projectId);
    unfoldProject(scope, projectId);
  }
  // The user may have opened the unfinished session and chosen another model or permission mode there.
  const { modelBySession, permissionModeBySession } = useSessionConfigStore.getState();
  const { [id]: model = input.model } = modelBySession;
  const { [id]: permissionMode = input.permissionMode } = permissionModeBySession;
  return seedPromptOnCreate(store, id, { ...input, model, permissionMode }, isInTerminal(session));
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
 * False if the user has opened another session in the meantime, or has chosen another project in the composer.
 * Selecting the new session would then move text into it that the user is still typing.
 */
const shouldSelectCreatedSession = (
  { scope, activeSessionId, isComposingNew }: SessionStoreValues,
  createdId: string,
  { projectId }: NewSessionInput,
): boolean =>
  isComposingNew && projectId !== undefined
    ? currentLaunchProjectId(scope) === projectId
    : isComposingNew || activeSessionId === undefined || activeSessionId === createdId;

/** Returns the text after the prompt. Undefined if it doesn't begin with the prompt or continues the last word. */
const textAfter = (prompt: string, text = ''): string | undefined =>
  text.startsWith(prompt) && !/^[\p{L}\p{N}]/u.test(text.slice(prompt.length))
    ? text.slice(prompt.length).trimStart()
    : undefined;

/**
 * Sends the first prompt to a new, empty session and shows it there. An agent in a terminal receives the prompt when it
 * starts, so nothing is sent to it here. Returns the session's id if its own composer has replaced the one for a new
 * session.
 */
export function seedPromptOnCreate(
  store: ModeSessionStore,
  sessionId: string,
  input: NewSessionInput,
  hasTerminal = false,
): string | undefined {
  const { firstPrompt, attachments, projectId } = input;
  const { scope, sessions, isComposingNew, applyEvent, setActiveSession, setDraft, addAttachment, moveDraft } =
    store.getState();
  const composerId = newSessionDraftId(scope, projectId);
  const isSelected = shouldSelectCreatedSession(store.getState(), sessionId, input);
  // If the composer for a new session is still on screen, the session takes over what the user has chosen there in the
  // meantime. An empty chat shows that composer too.
  const choices = isSelected && (isComposingNew || scope === 'chat') ? sessions[composerId]?.choices : undefined;
  const { model = input.model, permissionMode = input.permissionMode } = choices ?? {};
  // A new conversation is empty, so there is nothing to load.
  if (!sessions[sessionId]?.timelineHydrated)
    applyEvent({ type: 'loadMessages', sessionId, messages: [], context: { permissionMode, modelHistory: [] } });
  const config = useSessionConfigStore.getState();
  config.setSessionModel(sessionId, model);
  config.setSessionPermissionMode(sessionId, permissionMode);
  // The session was stored with the earlier model, which would otherwise replace the one that is sent with the prompt.
  if (model !== input.model) changeModel({ sessionId, scope, defaults: { model, permissionMode } }, model);

  const context = { scope, permissionMode, modelId: model, cwd: '' };
  // Until the prompt is sent, the main process keeps it as the session's draft. If the user opens the session while it
  // is being created, they find the prompt in its composer. They may already have edited it, sent it, or sent it and
  // stopped the turn.
  const opened = store.getState().sessions[sessionId];
  const isSent = opened?.timeline.some(({ kind }) => kind === 'user-message');
  if (hasTerminal) {
    if (attachments.length > 0) showToast('warn', 'Attachments are not passed to the TUI.');
  } else if (opened?.draftRecovered) {
    for (const attachment of attachments) addAttachment(sessionId, attachment);
  } else if (!isSent || attachments.length > 0) {
    const added = isSent ? undefined : textAfter(firstPrompt, opened?.draft.trim());
    if (added !== undefined) setDraft(sessionId, added);
    const promptId = takePromptId(firstPromptId(composerId));
    void sendPrompt({ store, sessionId, text: firstPrompt, attachments, context, promptId });
  }
  if (!isSelected) return undefined;
  setActiveSession(sessionId);
  if (hasTerminal) {
    // A terminal session has no composer that could receive the text.
    if (store.getState().sessions[composerId]?.draft)
      showToast('info', 'What you typed meanwhile is kept under "New session".');
    return undefined;
  }
  // Text that was typed in this composer in the meantime moves to the session, after any text typed there.
  moveDraft(sessionId, composerId);
  moveDraft(composerId, sessionId);
  return sessionId;
}
