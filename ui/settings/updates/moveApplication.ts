// Moves the application to a folder where it can update itself. Only macOS needs this.
import { ipc } from '@/ui/foundation/ipc';

export type MoveState = 'idle' | 'moving' | 'conflict' | 'failed';

/** Returns "moving" on success, because the application then restarts from its new folder and this page ends. */
export async function moveApplication(): Promise<MoveState> {
  try {
    const result = await ipc.moveAppToUserApplications();
    if (result.ok) return 'moving';
    return result.reason === 'destinationExists' ? 'conflict' : 'failed';
  } catch {
    return 'failed';
  }
}
