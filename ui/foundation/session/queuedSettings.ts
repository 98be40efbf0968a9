// A queued prompt runs with the model and permission mode that were selected when it was queued. Afterwards the
// settings that the user has since chosen for the session apply again, even if the page was reloaded in between.
import { z } from 'zod';
import { permissionModeSchema, type QueuedMessage } from '@/shared/types/session';
import { errorMessage } from '../errorMessage';
import { ipc } from '../ipc';
import { keepStored, readStored } from '../storedRecord';
import { useSessionConfigStore } from '../stores/sessionConfigStore';
import { showToast } from '../toast';

const STORAGE_PREFIX = 'vexel-borrowed-settings:';

const settingsSchema = z.object({ modelId: z.string().optional(), permissionMode: permissionModeSchema.optional() });
type Settings = z.output<typeof settingsSchema>;

/** While queued prompts run: the user's own settings, and those that the latest queued prompt uses instead. */
const borrowedSchema = z.object({ own: settingsSchema, brought: settingsSchema });
type Borrowed = z.output<typeof borrowedSchema>;

/** By session id. Kept in memory too, in case the storage is full. */
const borrowedInMemory = new Map<string, Borrowed>();

const borrowedBy = (sessionId: string): Borrowed | undefined =>
  borrowedInMemory.get(sessionId) ?? readStored(STORAGE_PREFIX + sessionId, borrowedSchema);

function settingsOf(sessionId: string): Settings {
  const { modelBySession, permissionModeBySession } = useSessionConfigStore.getState();
  return { modelId: modelBySession[sessionId], permissionMode: permissionModeBySession[sessionId] };
}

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

/** The page changes first, so that a prompt which the user sends before the agent has answered uses the new settings. */
async function change(sessionId: string, { modelId, permissionMode }: Settings): Promise<void> {
  const before = settingsOf(sessionId);
  const { setSessionModel, setSessionPermissionMode } = useSessionConfigStore.getState();
  if (modelId !== undefined && modelId !== before.modelId) {
    setSessionModel(sessionId, modelId);
    await ipc.setModel(modelId, sessionId);
  }
  if (permissionMode !== undefined && permissionMode !== before.permissionMode) {
    setSessionPermissionMode(sessionId, permissionMode);
    await ipc.setPermissionMode(permissionMode, sessionId);
  }
}

/** Shows an error and rejects if the agent doesn't accept the settings. */
export function applyQueuedSettings(sessionId: string, { modelId, permissionMode }: QueuedMessage): Promise<void> {
  const brought = { modelId, permissionMode };
  keepBorrowed(sessionId, { own: ownSettings(sessionId), brought });
  return change(sessionId, brought).catch((error: unknown) => {
    showToast('error', errorMessage(error));
    throw error;
  });
}

/** Call this when no queued prompt is running any more. */
export function restoreOwnSettings(sessionId: string): void {
  if (!borrowedBy(sessionId)) return;
  const own = ownSettings(sessionId);
  borrowedInMemory.delete(sessionId);
  keepStored(STORAGE_PREFIX + sessionId, undefined);
  change(sessionId, own).catch((error: unknown) => showToast('error', errorMessage(error)));
}
