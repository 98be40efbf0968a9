// Runs one of the agent's slash commands in the session on the screen. Its output is neither shown nor stored.
import { createLogger } from '@/main/core/logging';
import type { StreamCallbacks } from '@/main/sessionProvider/types';
import type { MessageSenderDeps } from './collaborators';
import { getAndPersistSessionState, reportRefusal, sessionStartRequest } from './sessionBinding';
import type { SessionSettings } from './sessionSettings';

const log = createLogger('messageSender');

export interface Command {
  command: string;
  /** May be empty. */
  args: string;
  /** Used if the session has no folder of its own. */
  fallbackCwd: string;
}

export async function runCommand(
  deps: MessageSenderDeps,
  isBusy: (sessionId: string) => boolean,
  settings: Pick<SessionSettings, 'syncSessionConfig'>,
  { command, args, fallbackCwd }: Command,
): Promise<void> {
  const { acpHandler } = deps;
  try {
    const record = await deps.sessionManager.getActiveSession();
    if (!record) return;
    if (isBusy(record.id)) {
      log.warn(
        { sessionId: record.id },
        'sendCommand: the session is busy; a command would take over its running turn',
      );
      return;
    }
    const cwd = record.cwd?.trim() || fallbackCwd;
    const binding = await getAndPersistSessionState(deps, await sessionStartRequest(deps, record, cwd));
    if (!binding) return;
    if (binding.kind === 'remote') {
      reportRefusal(deps, record.id, binding.refusal);
      return;
    }
    await settings.syncSessionConfig(record.id);
    log.info({ sessionId: record.id }, 'sendCommand');
    // The user can't see the command's requests, so refuse them immediately instead of waiting forever.
    const requestHandler = acpHandler.createRequestHandler(({ approvalId }) => {
      acpHandler.resolveApproval(approvalId, 'reject_once');
    });
    const text = `${command.startsWith('/') ? '' : '/'}${command}${args && ` ${args}`}`;
    const onError: StreamCallbacks['onError'] = (_message, _detail, turnError) =>
      log.error({ sessionId: record.id, turnErrorKind: turnError?.kind }, 'sendCommand: agent error');
    await acpHandler.sendMessage(binding.state.acpSessionId, [{ type: 'text', text }], { onError }, requestHandler);
    await acpHandler.restartGate.maybeFirePendingRestart();
  } catch (error) {
    log.error('sendCommand: unhandled error', error);
  }
}
