// A queued prompt runs with the model and permission mode that were selected when it was queued. Afterwards the
// settings that the user has since chosen for the session apply again, even if the page was reloaded in between.
import { z } from 'zod';
import { permissionModeSchema, type PermissionMode, type QueuedMessage } from '@/shared/types/session';
import { errorMessage } from '../errorMessage';
import { ipc } from '../ipc';
import { keepStored, readStored } from '../storedRecord';
import { useSessionConfigStore } from '../stores/sessionConfigStore';
import { showToast } from '../toast';

const STORAGE_PREFIX = 'vexel-borrowed-settings:';

const settingsSchema = z.object({ modelId: z.string().optional(), permissionMode: permissionModeSchema.optional() });
type Settings = z.output<typeof settingsSchema>;

/** While queued prompts run: the user's own settings, and those that the latest queued prompt uses instead. */
const borrowedSchema = z.object({ own: settingsSchema, brought: settingsSchema, promptId: z.string().optional() });
type Borrowed = z.output<typeof borrowedSchema>;

/** By session id. Kept in memory too, in case the storage is full. */
const borrowedInMemory = new Map<string, Borrowed>();

const borrowedBy = (sessionId: string): Borrowed | undefined =>
  borrowedInMemory.get(sessionId) ?? readStored(STORAGE_PREFIX + sessionId, borrowedSchema);

function settingsOf(sessionId: string): Settings {
  const { modelBySession, permissionModeBySession } = useSessionConfigStore.getState();
  return { modelId: modelBySession[sessionId], permissionMode: permissionModeBySession[sessionId] };
}

/** The mode that a prompt is sent with. The user may have changed it while the prompt waited for the agent. */
export const latestPermissionMode = (sessionId: string, submitted: PermissionMode): PermissionMode =>
  settingsOf(sessionId).permissionMode ?? submitted;

function keepBorrowed(sessionId: string, borrowed: Borrowed): void {
  borrowedInMemory.set(sessionId, borrowed);
  keepStored(STORAGE_PREFIX + sessionId, borrowed);
}

/** Call this when the user chooses a setting. It may be the one that a queued prompt has brought. */
export function noteOwnChoice(sessionId: string, chosen: Settings): void {
  const borrowed = borrowedBy(sessionId);
  if (borrowed) keepBorrowed(sessionId, { ...borrowed, own: { ...borrowed.own, ...chosen } });
}

/** The current settings are the user's own, except where a queued prompt has changed them. */
function ownSettings(sessionId: string): Settings {
  const { modelId, permissionMode } = settingsOf(sessionId);
  const { own, brought } = borrowedBy(sessionId) ?? {};
  return {
    modelId: modelId === brought?.modelId ? own?.modelId : modelId,
    permissionMode: permissionMode === brought?.permissionMode ? own?.permissionMode : permissionMode,
  };
}

// Both functions update the page first, so that a prompt that the user sends before the agent has answered uses the new
// setting.

async function applyModel(sessionId: string, modelId: string | undefined): Promise<void> {
  if (modelId === undefined || modelId === settingsOf(sessionId).modelId) return;
  useSessionConfigStore.getState().setSessionModel(sessionId, modelId);
  await ipc.setModel(modelId, sessionId);
}

async function applyPermissionMode(sessionId: string, permissionMode: PermissionMode | undefined): Promise<void> {
  if (permissionMode === undefined || permissionMode === settingsOf(sessionId).permissionMode) return;
  useSessionConfigStore.getState().setSessionPermissionMode(sessionId, permissionMode);
  await ipc.setPermissionMode(permissionMode, sessionId);
}

const showError = (error: unknown): void => showToast('error', errorMessage(error));

/** Shows an error and rejects if the agent doesn't accept the settings. */
export async function applyQueuedSettings(
  sessionId: string,
  { id: promptId, modelId, permissionMode }: QueuedMessage,
): Promise<void> {
  keepBorrowed(sessionId, { own: ownSettings(sessionId), brought: { modelId, permissionMode }, promptId });
  try {
    // Neither waits for the other. Otherwise, the user may have stopped the queue before the second one is applied.
    await Promise.all([applyModel(sessionId, modelId), applyPermissionMode(sessionId, permissionMode)]);
  } catch (error) {
    showError(error);
    throw error;
  }
}

/**
 * Call this when a queued prompt has ended. It does nothing if another one has changed the settings since then. Without
 * `promptId`, no queued prompt must be running.
 */
export function restoreOwnSettings(sessionId: string, promptId?: string): void {
  const borrowed = borrowedBy(sessionId);
  if (!borrowed || (promptId && borrowed.promptId !== promptId)) return;
  const { modelId, permissionMode } = ownSettings(sessionId);
  borrowedInMemory.delete(sessionId);
  keepStored(STORAGE_PREFIX + sessionId, undefined);
  // The mode doesn't wait for the model. Otherwise, it could replace one that the user chooses in the meantime.
  applyModel(sessionId, modelId).catch(showError);
  applyPermissionMode(sessionId, permissionMode).catch(showError);
}
