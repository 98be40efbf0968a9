// A queued prompt runs with the model and the permission mode of the moment in which it was queued. What the user has
// chosen for the session since then holds again after it.
import type { PermissionMode, QueuedMessage } from '@/shared/types/session';
import { errorMessage } from '../errorMessage';
import { ipc } from '../ipc';
import { useSessionConfigStore } from '../stores/sessionConfigStore';
import { showToast } from '../toast';

interface Settings {
  modelId?: string;
  permissionMode?: PermissionMode;
}

/** By session, while queued prompts run: the user's own choice, and what the latest prompt brought instead. */
const borrowed = new Map<string, { own: Settings; brought: Settings }>();

function settingsOf(sessionId: string): Settings {
  const { modelBySession, permissionModeBySession } = useSessionConfigStore.getState();
  return { modelId: modelBySession[sessionId], permissionMode: permissionModeBySession[sessionId] };
}

/** The user's choice is what stands there now, except for what a queued prompt has put there. */
function ownSettings(sessionId: string): Settings {
  const { modelId, permissionMode } = settingsOf(sessionId);
  const { own, brought } = borrowed.get(sessionId) ?? {};
  return {
    modelId: modelId === brought?.modelId ? own?.modelId : modelId,
    permissionMode: permissionMode === brought?.permissionMode ? own?.permissionMode : permissionMode,
  };
}

async function change(sessionId: string, { modelId, permissionMode }: Settings): Promise<void> {
  const before = settingsOf(sessionId);
  const { setSessionModel, setSessionPermissionMode } = useSessionConfigStore.getState();
  if (modelId !== undefined && modelId !== before.modelId) {
    await ipc.setModel(modelId, sessionId);
    setSessionModel(sessionId, modelId);
  }
  if (permissionMode !== undefined && permissionMode !== before.permissionMode) {
    await ipc.setPermissionMode(permissionMode, sessionId);
    setSessionPermissionMode(sessionId, permissionMode);
  }
}

/** Tells the user and fails when the agent does not take them. */
export function bringSettings(sessionId: string, { modelId, permissionMode }: QueuedMessage): Promise<void> {
  const brought = { modelId, permissionMode };
  borrowed.set(sessionId, { own: ownSettings(sessionId), brought });
  return change(sessionId, brought).catch((error: unknown) => {
    showToast('error', errorMessage(error));
    throw error;
  });
}

/** When no queued prompt runs any more. */
export function restoreOwnSettings(sessionId: string): void {
  if (!borrowed.has(sessionId)) return;
  const own = ownSettings(sessionId);
  borrowed.delete(sessionId);
  change(sessionId, own).catch((error: unknown) => showToast('error', errorMessage(error)));
}
