// Moves the application where it may update itself. Only macOS ever calls for it.
import { ipc } from '@/ui/foundation/ipc';

export type MoveState = 'idle' | 'moving' | 'conflict' | 'failed';

/** Gives "moving" when it succeeds: the application then goes on from its new place, and this page ends. */
export async function moveApplication(): Promise<MoveState> {
  try {
    const result = await ipc.moveAppToUserApplications();
    if (result.ok) return 'moving';
    return result.reason === 'destinationExists' ? 'conflict' : 'failed';
  } catch {
    return 'failed';
  }
}
