// From the first prompt of a new chat to its answer.
import type { FileAttachment } from '@/shared/types/attachment';
import { LOCAL_SESSION_ENVIRONMENT, type PermissionMode } from '@/shared/types/session';
import { ipc } from '@/ui/foundation/ipc';
import { buildMessageInput } from '@/ui/foundation/session/messageInput';
import { activeSession, composeDraftKey } from '@/ui/foundation/session/sessionRecord';
import { useChatSessionStore } from '@/ui/foundation/session/sessionStore';
import { lastTimelineMessageId } from '@/ui/foundation/session/timelineRows';
import { useSessionConfigStore } from '@/ui/foundation/sessionConfigStore';
import { useSessionDataStore } from '@/ui/foundation/sessionDataStore';
import { showToast } from '@/ui/foundation/toast';

/** What a chat takes from the composer of new sessions: it has no project and always runs here. */
export interface FirstPrompt {
  description: string;
  model: string;
  permissionMode: PermissionMode;
  attachments: readonly FileAttachment[];
}

const chat = useChatSessionStore;

/** The chat that the prompt begins: the open one while nothing was said in it, else one made for it. */
async function openTarget({ description, model, permissionMode }: FirstPrompt): Promise<string> {
  const open = activeSession(chat.getState());
  if (open && open.timeline.length === 0) {
    await ipc.switchTab(open.sessionId, description);
    return open.sessionId;
  }
  // Until its bubble stands, the new chat shows nothing: the composer stays, whatever is told of the tabs meanwhile.
  chat.getState().startComposingNew();
  const { sessionId } = await ipc.newSession(description, 'chat', { isWorktree: false, environment: LOCAL_SESSION_ENVIRONMENT });
  const { applyEvent, isComposingNew, setActiveSession } = chat.getState();
  if (isComposingNew) setActiveSession(sessionId);
  applyEvent({ type: 'loadMessages', sessionId, messages: [], context: { modelId: model, permissionMode, modelHistory: [] } });
  return sessionId;
}

/** Ends when the first turn has settled. A chat that could not be opened rejects, and nothing has changed. */
export async function handleNewChat(prompt: FirstPrompt): Promise<void> {
  const { description, model, permissionMode, attachments } = prompt;
  const sessionId = await openTarget(prompt);

  const config = useSessionConfigStore.getState();
  config.setSessionModel(sessionId, model);
  config.setSessionPermissionMode(sessionId, permissionMode);
  useSessionDataStore.getState().tagScopes([{ id: sessionId, scope: 'chat' }]);

  const store = chat.getState();
  store.addUserMessage(sessionId, description, { attachments });
  store.clearComposeDraft(composeDraftKey('chat'));
  const sent = chat.getState().sessions[sessionId];
  const bubbleId = lastTimelineMessageId(sent);
  // The main process got the prompt as a draft, for the chat's title, and may have given it back.
  if (!sent?.draft || sent.draft === description) store.setDraft(sessionId, '');

  const context = { scope: 'chat' as const, permissionMode, modelId: model, cwd: '' };
  try {
    const outcome = await ipc.send(buildMessageInput(description, attachments), context, sessionId);
    if (outcome === 'refused') store.recoverBouncedDraft(sessionId, { prompt: description, attachments, bubbleId });
    if (outcome === 'unsendable' || outcome === 'aborted') store.dropUndeliverableMessage(sessionId, bubbleId);
    if (outcome === 'unsendable') store.restartQueueDrain(sessionId);
  } catch (error) {
    showToast('error', error instanceof Error ? error.message : String(error));
    store.recoverBouncedDraft(sessionId, { prompt: description, attachments, bubbleId });
  }
}
