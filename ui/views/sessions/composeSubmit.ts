// Starts a new session: creates it, sends the first prompt, and replaces the composer with it.
import type { SessionMeta } from '@/shared/types/session';
import { cliPtyKey } from '@/shared/utils/ptyKeys';
import { deriveSessionTitle, isInTerminal } from '@/shared/utils/sessions';
import { invalidateRepoCache } from '@/ui/components/workspace/invalidateRepoCache';
import { type NewSessionInput, promptOnItsWay } from '@/ui/composer/newSession';
import { composerIdle } from '@/ui/composer/editor/composerIdle';
import { currentLaunchProjectId, getProjectStateForTask } from '@/ui/composer/launch/projectState';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { isSessionOnScreen } from '@/ui/foundation/eventDispatcher';
import { ipc } from '@/ui/foundation/ipc';
import { fetchParts } from '@/ui/foundation/kit/afterFirstScreen';
import { queryClient } from '@/ui/foundation/queryClient';
import { forgetSubmitted, newSessionDraftId } from '@/ui/foundation/session/drafts';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import type { FirstPrompt, SessionStoreValues } from '@/ui/foundation/session/types';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { showToast } from '@/ui/foundation/toast';
import { type ComposerRoute, submitPrompt } from '@/ui/timeline/composer/routeComposerAction';
import { unfoldProject } from './useSidebarCollapsedSections';

/** Starts a session that belongs to a project. */
export const startSession = (input: NewSessionInput): Promise<void> =>
  sendFirstPrompt(input, (prompt) => createNewSessionFromInput(input, prompt));

async function createNewSessionFromInput(
  { scope, selectedProjectId, settings }: NewSessionInput,
  { id: promptId, prompt: firstPrompt }: FirstPrompt,
): Promise<SessionMeta> {
  const { projectId } = await getProjectStateForTask(selectedProjectId);
  const title = deriveSessionTitle(firstPrompt);
  const { createAndOpenSession } = useSessionDataStore.getState();
  return createAndOpenSession({ ...settings, promptId, firstPrompt, title, projectId, scope });
}

type CreatedSession = Pick<SessionMeta, 'id' | 'scope' | 'codeMode' | 'projectId'>;

/**
 * Empties the composer, has `create` create the session, which may take as long as a checkout, and sends the prompt there.
 * If that fails, the draft returns, and the user sees an error.
 */
export async function sendFirstPrompt(
  { scope, draftId, folderPath, settings }: NewSessionInput,
  create: (prompt: FirstPrompt) => Promise<CreatedSession>,
): Promise<void> {
  const store = streamStoreForScope(scope);
  const { submitFirstPrompt, returnFirstPrompt, forgetFirstPrompt } = store.getState();
  const submitted = submitFirstPrompt(draftId);
  try {
    // The session's own composer replaces this one. If its code were still loading, typed text would be lost.
    await fetchParts();
    // Pasted code needs the indentation of its first line.
    const prompt = { ...submitted, prompt: submitted.prompt.trimEnd() };
    const session = await create(prompt);
    const route = { store, sessionId: session.id, scope, defaults: settings };
    seedPromptOnCreate(route, session, prompt);
    await composerIdle();
    if (shouldSelectCreatedSession(store.getState(), session.id, prompt)) replaceComposer(route, session, draftId);
    if (isInTerminal(session)) void startUnseenAgent(route);
  } catch (error) {
    console.error('Failed to submit', loggableError(error));
    returnFirstPrompt(submitted.id);
    showToast('error', errorMessage(error));
    // The composer may have offered something that git can't do any more.
    if (folderPath) invalidateRepoCache(queryClient, folderPath);
  } finally {
    forgetFirstPrompt(submitted.id);
  }
}

/** Sends the first prompt to a new, empty session, exactly as the user has submitted it. */
function seedPromptOnCreate(
  route: ComposerRoute,
  session: CreatedSession,
  { id, draftId, prompt, attachments }: FirstPrompt,
): void {
  const { store, sessionId, scope, defaults } = route;
  const { model: modelId, permissionMode } = defaults;
  const { sessions, applyEvent, hideFirstPrompt, addAttachment } = store.getState();
  // A new conversation is empty, so there is nothing to load.
  if (!sessions[sessionId]?.timelineHydrated)
    applyEvent({ type: 'loadMessages', sessionId, messages: [], context: { permissionMode, modelHistory: [] } });
  // An empty chat still has its earlier settings. In other modes, the user may have opened the unfinished session, and
  // what they have chosen there applies.
  const preserveExisting = scope !== 'chat';
  useSessionConfigStore.getState().hydrateSession(sessionId, { modelId, permissionMode }, { preserveExisting });
  // The user may have stopped the prompt before the session existed.
  if (!hideFirstPrompt(id)) return;
  if (!isInTerminal(session)) {
    submitPrompt(route, { id, prompt, attachments });
    return;
  }
  // The agent receives the text when it starts in the terminal. The attachments wait in the chat, because they may be the
  // only copy of a pasted log or picture.
  for (const attachment of attachments) addAttachment(sessionId, attachment);
  forgetSubmitted(draftId, id);
  if (attachments.length > 0) showToast('warn', "The TUI doesn't accept attachments. You can send them in the chat.");
}

/**
 * False if the user has begun another new session, opened another session, or chosen another project in the composer. What
 * they have typed there must not move to the new session.
 */
function shouldSelectCreatedSession(
  state: SessionStoreValues,
  createdId: string,
  { id, draftId }: FirstPrompt,
): boolean {
  const { scope, activeSessionId } = state;
  const shownId = activeSessionId ?? newSessionDraftId(scope, currentLaunchProjectId(scope));
  return [createdId, draftId].includes(shownId) && promptOnItsWay(state, draftId)?.id === id;
}

/** Shows the new session, which takes over what the user has typed in the composer since. */
function replaceComposer({ store, sessionId, scope }: ComposerRoute, session: CreatedSession, draftId: string): void {
  const { sessions, setActiveSession, moveDraft } = store.getState();
  if (session.projectId) {
    useSessionUiStore.getState().followProject(scope, session.projectId);
    unfoldProject(scope, session.projectId);
  }
  setActiveSession(sessionId);
  if (!isInTerminal(session)) moveDraft(draftId, sessionId);
  else if (sessions[draftId]?.draft) showToast('info', 'What you typed in the meantime is under "New session".');
}

/** After this time, the terminal of a new session that is on the screen has become visible, even on a slow computer. */
const TERMINAL_APPEARS_MS = 3000;

/**
 * An agent in a terminal starts when its terminal becomes visible. If the user has left before that, it starts here, because
 * they expect it to work on the prompt. The terminal receives its real size when they return.
 */
async function startUnseenAgent({ sessionId, defaults: { model, permissionMode } }: ComposerRoute): Promise<void> {
  const isSeen = () => isSessionOnScreen(sessionId) && !document.hidden;
  try {
    if (isSeen()) await new Promise((resolve) => setTimeout(resolve, TERMINAL_APPEARS_MS));
    if (isSeen() || (await ipc.ptyList()).includes(cliPtyKey(sessionId))) return;
    await ipc.ptyCreateCli(sessionId, { cols: 80, rows: 24, model, permissionMode });
  } catch (error) {
    // The terminal tries again when it becomes visible, and then shows the reason.
    console.error('Failed to start the agent in its terminal', loggableError(error));
  }
}
