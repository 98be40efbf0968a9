// From the first prompt of a new chat to its answer.
import { LOCAL_SESSION_ENVIRONMENT } from '@/shared/types/session';
import { composeDraft } from '@/ui/composer/composeDraft';
import type { NewSessionInput } from '@/ui/composer/newSession';
import { ipc } from '@/ui/foundation/ipc';
import { activeSession } from '@/ui/foundation/session/sessionRecord';
import { useChatSessionStore } from '@/ui/foundation/session/sessionStore';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { sendPrompt } from '@/ui/timeline/composer/sendPrompt';

const store = useChatSessionStore;

/** The chat that the prompt begins: the one on screen while nothing was said in it, else one made for it. */
async function openTarget({ description, permissionMode }: NewSessionInput): Promise<string> {
  const open = activeSession(store.getState());
  if (open && open.timeline.length === 0) {
    await ipc.switchTab(open.sessionId, description);
    return open.sessionId;
  }
  // The composer stays until the prompt can stand in the new chat, whatever is told of the tabs meanwhile.
  store.getState().startComposingNew();
  const { sessionId } = await ipc.newSession(description, 'chat', {
    isWorktree: false,
    environment: LOCAL_SESSION_ENVIRONMENT,
  });
  // Its conversation is known to be empty: nothing of it has to be loaded.
  store
    .getState()
    .applyEvent({ type: 'loadMessages', sessionId, messages: [], context: { permissionMode, modelHistory: [] } });
  return sessionId;
}

/** Ends with the first turn. It fails when there is no chat to send the prompt to; nothing has changed then. */
export async function handleNewChat(input: NewSessionInput): Promise<void> {
  const { description, model, permissionMode, attachments } = input;
  const sessionId = await openTarget(input);
  const config = useSessionConfigStore.getState();
  config.setSessionModel(sessionId, model);
  config.setSessionPermissionMode(sessionId, permissionMode);
  // What the main process tells of the chat may come before its place in the lists.
  useSessionDataStore.getState().tagScopes([{ id: sessionId, scope: 'chat' }]);

  const context = { scope: 'chat' as const, permissionMode, modelId: model, cwd: '' };
  const turn = sendPrompt({ store, sessionId, text: description, attachments, context });
  // The main process names the chat by the prompt, as its draft, and may have handed that back.
  store.getState().setDraft(sessionId, '');
  const { isComposingNew, setActiveSession } = store.getState();
  if (isComposingNew) setActiveSession(sessionId);
  if (store.getState().activeSessionId === sessionId) composeDraft(store).moveTo(sessionId);
  await turn;
}
