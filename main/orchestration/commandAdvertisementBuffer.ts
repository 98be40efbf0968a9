// Buffers the slash commands that the agent announces for a session before that session is bound, and delivers them
// when it is.
import { createLogger } from '@/main/core/logging';
import type { SessionRegistry } from '@/main/sessionProvider/handler/sessionRegistry';
import type { AvailableCommand } from '@/shared/types/capabilities';

const log = createLogger('SessionCallbackDispatcher');

export const MAX_PENDING_COMMAND_ADVERTISEMENTS = 64;

type Route = (acpSessionId: string, commands: AvailableCommand[]) => void;

export class CommandAdvertisementBuffer {
  /** Ordered by their latest announcement, oldest first. */
  private readonly pending = new Map<string, AvailableCommand[]>();

  constructor(registry: Pick<SessionRegistry, 'onBinding' | 'onCleared'>, route: Route) {
    registry.onBinding((acpSessionId) => {
      const commands = this.pending.get(acpSessionId);
      if (!commands) return;
      log.info(`available_commands_update replayed after binding for ${acpSessionId}`);
      this.pending.delete(acpSessionId);
      route(acpSessionId, commands);
    });
    registry.onCleared(() => this.pending.clear());
  }

  add(acpSessionId: string, commands: AvailableCommand[]): void {
    log.info(`available_commands_update without binding for ${acpSessionId}; buffering commands`);
    this.pending.delete(acpSessionId);
    const [oldest] = this.pending.size >= MAX_PENDING_COMMAND_ADVERTISEMENTS ? this.pending.keys() : [];
    if (oldest !== undefined) {
      this.pending.delete(oldest);
      log.warn(`available_commands_update buffer full — evicted ${oldest}`);
    }
    this.pending.set(acpSessionId, commands);
  }
}
