// Decides on which machine a session's terminal runs. There are separate tabs for local and remote terminals. Without a
// tab, the terminal runs where the session runs.
import type { Session } from '@/shared/types/session';
import type { UiState } from '@/shared/types/uiState';
import { terminalPtyKey } from '@/shared/utils/ptyKeys';
import type { LocalTerminal, RemoteTerminal } from './terminalSessionManager';

export interface TerminalTargetDeps {
  getSession(sessionId: string): Promise<Session | null>;
  getUiState(): UiState;
  /** Returns the session's folder on this machine. */
  localCwd(session: Session): Promise<string>;
}

/**
 * A tab can move a remote session's terminal to this machine, but not a local session's terminal
 * to a remote one, which is an error.
 */
export async function resolveTerminalTarget(
  { getSession, getUiState, localCwd }: TerminalTargetDeps,
  sessionId: string,
  ptyKey: string,
): Promise<LocalTerminal | RemoteTerminal> {
  const session = await getSession(sessionId);
  if (!session) {
    throw new Error(
      `Could not open terminal for session '${sessionId}': its record was not found. Reopen the session and retry.`,
    );
  }
  const requested = persistedTerminalTarget(getUiState(), sessionId, ptyKey);
  const { environment, cwd } = session;
  if (requested === 'remote' && environment.kind !== 'remote') {
    throw new Error(`Could not open remote terminal for session '${sessionId}': the session runs locally.`);
  }
  // After the check above, a tab that asks for a remote terminal implies a remote environment. The
  // local folder is looked up only in this branch, so a remote terminal doesn't depend on it.
  if (requested === 'local' || environment.kind !== 'remote') return { kind: 'local', cwd: await localCwd(session) };
  const { workspaceId } = environment;
  // A cwd of spaces counts as missing, but a usable one is returned untrimmed.
  if (!cwd?.trim()) {
    throw new Error(
      `Could not open terminal on remote workspace '${workspaceId}': session '${sessionId}' has not been provisioned with a remote cwd. Retry after provisioning completes.`,
    );
  }
  return { kind: 'remote', workspaceId, cwd };
}

/**
 * Rebuilds the key of each tab and compares it, instead of taking the key apart. Undefined means
 * that neither panel has a matching tab of a terminal kind.
 */
function persistedTerminalTarget(
  { codeWorkPanelTabs, chatWorkPanelTabs }: UiState,
  sessionId: string,
  ptyKey: string,
): 'local' | 'remote' | undefined {
  const kinds = [codeWorkPanelTabs, chatWorkPanelTabs].map(
    (tabs) => tabs[sessionId]?.instances.find(({ id }) => terminalPtyKey(sessionId, id) === ptyKey)?.kind,
  );
  // If both panels have a tab with this key but of different kinds, the local one wins.
  if (kinds.includes('terminal')) return 'local';
  return kinds.includes('remote-terminal') ? 'remote' : undefined;
}
