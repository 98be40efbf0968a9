// Terminals on this machine.
import { isCliPtyKey } from '@/shared/utils/ptyKeys';
import type { PtyListener, PtyManager } from './ptyManager';
import type { LocalTerminal, PtyAttempt, PtyBackend, PtyConnection } from './terminalSessionManager';

export class LocalPtyBackend implements PtyBackend<LocalTerminal> {
  constructor(private readonly manager: PtyManager) {}

  async open(target: LocalTerminal, attempt: PtyAttempt, listener: PtyListener): Promise<PtyConnection> {
    const { manager } = this;
    const { ptyKey, attemptId } = attempt;
    // The output of the agent's own interface takes another path, because the agent's status messages are read from it
    // first.
    const data = isCliPtyKey(ptyKey) ? () => {} : listener.data;
    await manager.create(ptyKey, { ...target, ...attempt }, { ...listener, data });
    return {
      write: (text) => manager.write(ptyKey, text),
      resize: (cols, rows) => manager.resize(ptyKey, cols, rows),
      pause: () => manager.pause(ptyKey),
      resume: () => manager.resume(ptyKey),
      replay: () => manager.getBuffer(ptyKey),
      close: () => manager.kill(ptyKey, attemptId),
    };
  }
}
