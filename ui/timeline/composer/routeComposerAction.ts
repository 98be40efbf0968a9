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

// Without the lookbehind, a long run of line breaks would be searched again from each of its line breaks.
const TRAILING_LINE_BREAKS = /(?<!\n)\n+$/;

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
  const { store, sessionId } = route;
  const { sessions, consumeQueueEditIndex, discardDraft } = store.getState();
  const session = sessions[sessionId];
  if (!session || session.draft.trim() === '' || session.streamPhase === 'cancelling') return;
  const { draft, attachments, streamPhase } = session;
  const prompt = { id: takePromptId(sessionId), prompt: draft.replace(TRAILING_LINE_BREAKS, ''), attachments };

  const steers =
    action === 'steer' && streamPhase === 'streaming' && useSessionConfigStore.getState().steeringSupported;
  if (steers && attachments.length === 0) {
    void submitSteer(store, sessionId, prompt);
    consumeQueueEditIndex(sessionId);
  } else {
    if (steers) showToast('info', "Attachments can't be added to a running turn, so this message was queued.");
    submitPrompt(route, prompt);
  }
  discardDraft(sessionId);
}

/** Sends the prompt, or queues it if the session is busy. */
export function submitPrompt(route: ComposerRoute, prompt: SubmittedPrompt): void {
  const { store, sessionId, scope } = route;
  const { sessions, enqueueMessage, consumeQueueEditIndex } = store.getState();
  const session = sessions[sessionId];
  const { permissionMode, modelId, thinkingLevel } = selectNextTurn(useSessionConfigStore.getState(), route);
  if (session && (isTurnLive(session) || hasCompactionActivity(session))) {
    keepSubmitted(sessionId, prompt);
    enqueueMessage(sessionId, makeQueuedMessage(prompt, { modelId, permissionMode }));
    announce('Queued');
    return;
  }
  const { activeProject } = useSessionUiStore.getState();
  const projectId = activeProject.view === 'project' ? activeProject.projectId : undefined;
  const context = { scope, permissionMode, modelId, cwd: '', ...(projectId && { projectId }) };
  void sendPrompt(store, sessionId, prompt, context, { modelId, thinkingLevel });
  consumeQueueEditIndex(sessionId);
}
