// Starts a new session: creates it, sends the first prompt, and replaces the composer with it.
import { useCallback } from 'react';
import type { SessionMeta, SessionScope } from '@/shared/types/session';
import { deriveSessionTitle, isInTerminal } from '@/shared/utils/sessions';
import { composerIdle } from '@/ui/composer/editor/composerIdle';
import { currentLaunchProjectId, getProjectStateForTask } from '@/ui/composer/launch/projectState';
import type { NewSessionInput } from '@/ui/composer/newSession';
import { forgetSubmitted, newSessionDraftId } from '@/ui/foundation/session/drafts';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import type { SessionStoreValues } from '@/ui/foundation/session/types';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { showToast } from '@/ui/foundation/toast';
import { changeModel, changePermissionMode } from '@/ui/timeline/composer/nextTurn';
import { submitPrompt } from '@/ui/timeline/composer/routeComposerAction';
import { unfoldProject } from './useSidebarCollapsedSections';

/** The submit handler for the composer of a mode whose sessions belong to projects. */
export const useComposeSubmit = (scope: SessionScope) =>
  useCallback((input: NewSessionInput) => submitNewSession(scope, input), [scope]);

/** Rejects if the session could not be created. */
async function submitNewSession(scope: SessionScope, input: NewSessionInput): Promise<void> {
  const store = streamStoreForScope(scope);
  const { projectId } = await getProjectStateForTask(input.projectId);
  const session = await createNewSessionFromInput(input, projectId, scope);
  seedPromptOnCreate(store, session, input);
  await replaceComposer(store, session, input);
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

type CreatedSession = Pick<SessionMeta, 'id' | 'scope' | 'codeMode' | 'projectId'>;

/** Sends the first prompt to a new, empty session, exactly as the user has submitted it. */
export function seedPromptOnCreate(store: ModeSessionStore, session: CreatedSession, input: NewSessionInput): void {
  const { id: sessionId, scope } = session;
  const { promptId, firstPrompt, attachments, model, permissionMode } = input;
  const { sessions, firstPrompts, applyEvent, hideFirstPrompt } = store.getState();
  // A new conversation is empty, so there is nothing to load.
  if (!sessions[sessionId]?.timelineHydrated)
    applyEvent({ type: 'loadMessages', sessionId, messages: [], context: { permissionMode, modelHistory: [] } });
  // An empty chat still has its earlier settings. In other modes, the user may have opened the unfinished session, and
  // what they have chosen there applies.
  const options = { preserveExisting: scope !== 'chat' };
  useSessionConfigStore.getState().hydrateSession(sessionId, { modelId: model, permissionMode }, options);
  // The user may have stopped the prompt before the session existed.
  if (!firstPrompts.some(({ id }) => id === promptId)) return;
  hideFirstPrompt(promptId);
  if (!isInTerminal(session)) {
    const route = { store, sessionId, scope, defaults: { model, permissionMode } };
    submitPrompt(route, { id: promptId, prompt: firstPrompt, attachments });
    return;
  }
  // The agent receives the prompt when it starts in the terminal.
  forgetSubmitted(newSessionDraftId(scope, input.projectId), promptId);
  if (attachments.length > 0) showToast('warn', "The TUI doesn't accept attachments.");
}

/**
 * Shows the new session instead of the composer, unless the user has moved on. The session takes over what the user has
 * typed and chosen there since.
 */
export async function replaceComposer(
  store: ModeSessionStore,
  session: CreatedSession,
  input: NewSessionInput,
): Promise<void> {
  const { id: sessionId, scope, projectId } = session;
  await composerIdle();
  if (!shouldSelectCreatedSession(store.getState(), sessionId, input)) return;
  const composerId = newSessionDraftId(scope, input.projectId);
  const { sessions, isComposingNew, setActiveSession, moveDraft } = store.getState();
  const { choices, draft } = sessions[composerId] ?? {};
  if (projectId) {
    // All modes share the filter. In another mode, the session on screen would be replaced.
    if (useUiStore.getState().activeAppMode === scope) useSessionUiStore.getState().followProject(projectId);
    unfoldProject(scope, projectId);
  }
  setActiveSession(sessionId);
  if (isInTerminal(session)) {
    if (draft) showToast('info', 'What you typed in the meantime is under "New session".');
    return;
  }
  const { model = input.model, permissionMode = input.permissionMode } = (isComposingNew && choices) || {};
  const target = { sessionId, scope, defaults: input };
  if (model !== input.model) changeModel(target, model);
  if (permissionMode !== input.permissionMode) changePermissionMode(target, permissionMode);
  moveDraft(composerId, sessionId);
}

/**
 * False if the user has begun another new session, opened another session, or chosen another project in the composer.
 * Selecting the new session would then move text into it that is meant for something else.
 */
function shouldSelectCreatedSession(
  { scope, firstPrompts, activeSessionId }: SessionStoreValues,
  createdId: string,
  { promptId, projectId }: NewSessionInput,
): boolean {
  if (!firstPrompts.some(({ id, ownsComposer }) => id === promptId && ownsComposer)) return false;
  return activeSessionId === undefined
    ? projectId === undefined || currentLaunchProjectId(scope) === projectId
    : activeSessionId === createdId;
}
