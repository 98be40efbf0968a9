// Decides what happens to a submitted draft: it starts a turn, steers the running one, or joins the queue.
import type { ComposerAction } from '@/shared/constants/preferences';
import type { QueuedMessage } from '@/shared/types/session';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { keepSubmitted, type SubmittedPrompt, takePromptId } from '@/ui/foundation/session/drafts';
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
  { id, prompt, attachments }: SubmittedPrompt,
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
  const prompt = { id: takePromptId(sessionId), prompt: draft, attachments };
  const { permissionMode, modelId, thinkingLevel } = selectNextTurn(config, route);

  const steers = action === 'steer' && streamPhase === 'streaming' && config.steeringSupported;
  if (steers && attachments.length > 0)
    showToast('info', "Attachments can't join a running turn, so this message was queued.");
  if (steers && attachments.length === 0) {
    void submitSteer(store, sessionId, prompt);
    actions.consumeQueueEditIndex(sessionId);
  } else if (isTurnLive(session) || hasCompactionActivity(session)) {
    keepSubmitted(sessionId, prompt);
    actions.enqueueMessage(sessionId, makeQueuedMessage(prompt, { modelId, permissionMode }));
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
      promptId: prompt.id,
      modelTurnPair: { modelId, thinkingLevel },
    });
    actions.consumeQueueEditIndex(sessionId);
  }
  actions.discardDraft(sessionId);
}
