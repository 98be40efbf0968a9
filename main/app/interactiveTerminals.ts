// Creates the terminals for local programs and for remote workspaces, and chooses between the two.
import type { Emit } from '@/bridge/events';
import type { UiStateStore } from '@/main/core/uiStateStore';
import { resolveLocalTerminalCwd } from '@/main/ipc/sessionWorkspace';
import { resolveHarnessPathDir } from '@/main/sessionProvider/process/harnessLaunch';
import type { ProjectStore } from '@/main/sessions/projectStore';
import type { SessionStore } from '@/main/sessions/sessionStore';
import { LocalPtyBackend } from '@/main/workspace/terminals/localPtyBackend';
import { PtyManager } from '@/main/workspace/terminals/ptyManager';
import { RemotePtyBackend, type RemoteWorkspaceShell } from '@/main/workspace/terminals/remotePtyBackend';
import { TargetedPtyBackend } from '@/main/workspace/terminals/targetedPtyBackend';
import { TerminalOutput } from '@/main/workspace/terminals/terminalOutput';
import { TerminalSessionManager } from '@/main/workspace/terminals/terminalSessionManager';
import { resolveTerminalTarget } from '@/main/workspace/terminals/terminalTarget';

interface InteractiveTerminalDeps {
  emit: Emit;
  sessionStore: SessionStore;
  projectStore: ProjectStore;
  uiStateStore: UiStateStore;
  remoteShell: RemoteWorkspaceShell;
  getDefaultCwd(): string;
}

export function createInteractiveTerminals(deps: InteractiveTerminalDeps) {
  const { emit, sessionStore, uiStateStore } = deps;
  const ptyManager = new PtyManager(resolveHarnessPathDir());
  const terminalOutput = new TerminalOutput(emit, {
    pause: (ptyKey) => terminalSessions.pause(ptyKey),
    resume: (ptyKey) => terminalSessions.resume(ptyKey),
  });
  const backend = new TargetedPtyBackend(
    new LocalPtyBackend(ptyManager),
    new RemotePtyBackend(deps.remoteShell),
    (sessionId, ptyKey) =>
      resolveTerminalTarget(
        {
          getSession: (id) => sessionStore.get(id),
          getUiState: () => uiStateStore.getState(),
          localCwd: (session) => resolveLocalTerminalCwd(deps, session),
        },
        sessionId,
        ptyKey,
      ),
  );
  const terminalSessions = new TerminalSessionManager(backend, {
    nativePty: ptyManager,
    onData: (event) => terminalOutput.send({ type: 'terminalData', ...event }),
    onExit: (event) => emit({ type: 'ptyExit', ...event }),
  });
  return { ptyManager, terminalOutput, terminalSessions };
}
