// Decides what happens to a submitted draft: it starts a turn, steers the running one, or joins the queue.
import type { ComposerAction } from '@/shared/constants/preferences';
import type { QueuedMessage } from '@/shared/types/session';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { keepSubmitted, takePromptId } from '@/ui/foundation/session/drafts';
import { isTurnLive } from '@/ui/foundation/session/sessionRecord';
import type { ModeSessionStore } from '@/ui/foundation/session/sessionStore';
import type { SessionViewState } from '@/ui/foundation/session/types';
import { useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useSessionUiStore } from '@/ui/foundation/stores/sessionUiStore';
import { showToast } from '@/ui/foundation/toast';
import { selectNextTurn, type SessionTarget } from './nextTurn';
import { sendPrompt } from './sendPrompt';
import { submitSteer } from './submitSteer';

export interface ComposerRoute extends SessionTarget {
  store: ModeSessionStore;
}

/** Whether a compaction is running or has been requested. */
export const hasCompactionActivity = (session: SessionViewState | undefined): boolean =>
  session?.turnActivity?.compaction !== undefined || session?.pendingCompaction !== undefined;

export const makeQueuedMessage = (
  id: string,
  prompt: string,
  attachments: SessionViewState['attachments'],
  { modelId, permissionMode }: Pick<QueuedMessage, 'modelId' | 'permissionMode'>,
): QueuedMessage => ({
  id,
  prompt,
  attachments: [...attachments],
  modelId,
  permissionMode,
  queuedAt: Date.now(),
});

/** Submits the current draft of the session that the route names, even if another session is on screen. */
export function routeComposerAction(route: ComposerRoute, action: ComposerAction): void {
  const { store, sessionId, scope } = route;
  const actions = store.getState();
  const session = actions.sessions[sessionId];
  if (!session || session.draft.trim() === '' || session.streamPhase === 'cancelling') return;
  const { draft, attachments, streamPhase } = session;
  const config = useSessionConfigStore.getState();

  const steers = action === 'steer' && streamPhase === 'streaming' && config.steeringSupported;
  if (steers && attachments.length > 0) {
    showToast('info', "Attachments can't join a running turn, so this message was queued.");
  } else if (steers) {
    // The draft stays until the agent has accepted it, so the user may press the key a second time.
    if (session.pendingSteerSubmissions.includes(draft)) return;
    void submitSteer({
      store,
      sessionId,
      prompt: draft,
      onInjected() {
        if (store.getState().sessions[sessionId]?.draft === draft) actions.setDraft(sessionId, '');
        actions.consumeQueueEditIndex(sessionId);
      },
    });
    return;
  }

  const { permissionMode, modelId, thinkingLevel } = selectNextTurn(config, route);
  const promptId = takePromptId(sessionId);
  if (isTurnLive(session) || hasCompactionActivity(session)) {
    const message = makeQueuedMessage(promptId, draft, attachments, { modelId, permissionMode });
    keepSubmitted(sessionId, message);
    actions.enqueueMessage(sessionId, message);
    announce('Queued');
  } else {
    const { activeProject } = useSessionUiStore.getState();
    const projectId = activeProject.view === 'project' ? activeProject.projectId : undefined;
    void sendPrompt({
      store,
      sessionId,
      text: draft,
      attachments,
      context: { scope, permissionMode, modelId, cwd: '', ...(projectId && { projectId }) },
      promptId,
      modelTurnPair: { modelId, thinkingLevel },
    });
    actions.consumeQueueEditIndex(sessionId);
  }
  actions.discardDraft(sessionId);
}
