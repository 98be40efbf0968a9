// Signs the user out of connectors, by removing the sign-in that the connector or the agent has stored.
import type { Emit } from '@/bridge/events';
import { errorMessage } from '@/main/core/errors';
import type { ConnectorForgetState } from '@/shared/mcp/connectors';
import { isRecord } from '@/shared/utils/unknownValues';
import type { AuthCommand } from '../catalog/authCommands';
import { type AuthCommandResult, runAuthCommand } from './runAuthCommand';

export interface ForgetEntry {
  id: string;
  forgetCommand: () => AuthCommand;
}

export class ConnectorForgetService {
  private readonly inFlight = new Map<string, Promise<void>>();
  private readonly lastStates = new Map<string, ConnectorForgetState>();

  constructor(
    private readonly emit: Emit,
    private readonly runCommand = runAuthCommand,
  ) {}

  /**
   * Signs out after `before` has resolved. If a sign-out of the same connector is already waiting or running, returns
   * the promise of that one. Never rejects.
   */
  run(entry: ForgetEntry, before: Promise<unknown> = Promise.resolve()): Promise<void> {
    const running = this.inFlight.get(entry.id);
    if (running) return running;
    const signOut = before.then(() => this.doRun(entry));
    const run = signOut.then((state) => {
      // Delete this before emitting the event. Otherwise an immediate retry would join the run that has just ended.
      this.inFlight.delete(entry.id);
      this.lastStates.set(entry.id, state);
      this.emit({ type: 'connectorForgetStateChanged', connectorId: entry.id, ...state });
    });
    this.inFlight.set(entry.id, run);
    return run;
  }

  isInFlight(id: string): boolean {
    return this.inFlight.has(id);
  }

  /** Result of the last sign-out. */
  lastOutcome(id: string): ConnectorForgetState['status'] | undefined {
    return this.lastStates.get(id)?.status;
  }

  /** Sends the last known results to a page that has just loaded, so that it shows failed sign-outs. */
  announceToPage(): void {
    for (const [connectorId, state] of this.lastStates) {
      this.emit({ type: 'connectorForgetStateChanged', connectorId, ...state });
    }
  }

  private async doRun({ forgetCommand }: ForgetEntry): Promise<ConnectorForgetState> {
    try {
      const result = await this.runCommand(forgetCommand());
      if (result.outcome === 'authenticated') return { status: 'forgotten' };
      const error = forgetFailureMessage(result);
      return { status: 'failed', ...(error && { error }) };
    } catch (error) {
      return { status: 'failed', error: errorMessage(error) };
    }
  }
}

function forgetFailureMessage({ stdoutTail, stderrTail }: AuthCommandResult): string | undefined {
  const { reason, error } = parseForgetJson(stdoutTail);
  if (reason === 'denied')
    return 'Keychain access was declined. Retry sign-out to approve removing the stored sign-in.';
  if (reason === 'unavailable') return 'The keychain was unavailable. Retry sign-out later.';
  return (reason === 'invalid-input' || reason === 'error') && typeof error === 'string' ? error : stderrTail;
}

/** The JSON report is at the end of the output, possibly after other lines. */
function parseForgetJson(output = ''): Record<string, unknown> {
  try {
    const report: unknown = JSON.parse(output.slice(output.lastIndexOf('{')));
    return isRecord(report) ? report : {};
  } catch {
    return {};
  }
}
