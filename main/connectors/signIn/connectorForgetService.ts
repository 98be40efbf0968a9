// The sign-outs of the connectors: each removes the sign-in that the connector or the harness has stored.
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

  /** Begins after `before`. Joins a sign-out of the same connector that is under way or waits. Never fails. */
  run(entry: ForgetEntry, before: Promise<unknown> = Promise.resolve()): Promise<void> {
    const running = this.inFlight.get(entry.id);
    if (running) return running;
    const signOut = before.then(() => this.doRun(entry));
    const run = signOut.then((state) => {
      // Before anybody hears of the end: whoever tries again at once would join the run that is over.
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

  /** How the last one ended. */
  lastOutcome(id: string): ConnectorForgetState['status'] | undefined {
    return this.lastStates.get(id)?.status;
  }

  /** A page that has just loaded knows of no sign-out that failed. */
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

/** The report stands at the end of the output; other lines may come before it. */
function parseForgetJson(output = ''): Record<string, unknown> {
  try {
    const report: unknown = JSON.parse(output.slice(output.lastIndexOf('{')));
    return isRecord(report) ? report : {};
  } catch {
    return {};
  }
}
