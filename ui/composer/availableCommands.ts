// The slash commands that a composer offers: the session's own or, until these arrive, those of the folder it works in.
import { useEffect, useMemo, useState } from 'react';
import { useShallow } from 'zustand/shallow';
import type { AvailableCommand } from '@/shared/types/capabilities';
import { isRemoteSession, type SessionScope } from '@/shared/types/session';
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { useProjectStore } from '@/ui/foundation/stores/projectStore';
import { useSessionConfigStore, type ReceivedCommands } from '@/ui/foundation/stores/sessionConfigStore';
import { useSessionEntry } from '@/ui/foundation/stores/sessionDataStore';

/** The application's own command, for an agent that can compact but offers no command for it. */
export const COMPACT_COMMAND: AvailableCommand = {
  name: 'compact',
  description: "Compact this conversation's context",
};

/** Undefined while they are loading. */
type Commands = readonly AvailableCommand[] | undefined;

interface CommandSources {
  sessionEntry: ReceivedCommands | undefined;
  commandsByCwd: Record<string, ReceivedCommands>;
  /** The most likely folder comes first. */
  cwdCandidates: readonly string[];
  /** A remote session never uses the commands of a local folder. */
  isRemote: boolean;
}

function resolveAvailableCommandsSource({ sessionEntry, commandsByCwd, cwdCandidates, isRemote }: CommandSources) {
  const entry = sessionEntry ?? (isRemote ? undefined : cwdCandidates.map((cwd) => commandsByCwd[cwd]).find(Boolean));
  return { commands: entry?.commands, isLoadingCommands: !entry };
}

function injectCompactCommand(
  commands: Commands,
  { sessionScoped, compactSupported }: { sessionScoped: boolean; compactSupported: boolean },
): { commands: Commands; injected: boolean } {
  if (!sessionScoped || !compactSupported || !commands || commands.some(({ name }) => name === COMPACT_COMMAND.name)) {
    return { commands, injected: false };
  }
  return { commands: [...commands, COMPACT_COMMAND], injected: true };
}

interface AvailableCommandsOptions {
  /** Null for a session that doesn't exist yet. Defaults to the active session. */
  sessionId?: string | null;
  /** Checked before the session's own folders. */
  cwd?: string | null;
}

export interface AvailableCommands {
  availableCommands: Commands;
  isLoadingCommands: boolean;
  /** The composer's host has to handle "/compact". */
  compactCommandInjected: boolean;
}

export function useAvailableCommands(options: AvailableCommandsOptions = {}): AvailableCommands {
  const activeId = useSessionStore((state) => state.activeSessionId);
  const sessionId = options.sessionId === undefined ? activeId : options.sessionId;
  const entry = useSessionEntry(sessionId);
  const projectFolder = useProjectStore(
    ({ projects }) => projects.find(({ id }) => id === entry?.projectId)?.folderPath,
  );
  const { commands, isLoadingCommands } = useSessionConfigStore(
    useShallow((state) =>
      resolveAvailableCommandsSource({
        sessionEntry: sessionId ? state.availableCommandsBySession[sessionId] : undefined,
        commandsByCwd: state.availableCommandsByCwd,
        cwdCandidates: [options.cwd, entry?.cwd, projectFolder].flatMap((cwd) => cwd?.trim() || []),
        isRemote: isRemoteSession(entry),
      }),
    ),
  );
  const compactSupported = useSessionConfigStore((state) => state.compactSupported);
  const sessionScoped = Boolean(sessionId);
  return useMemo(() => {
    const offered = injectCompactCommand(commands, { sessionScoped, compactSupported });
    return { availableCommands: offered.commands, isLoadingCommands, compactCommandInjected: offered.injected };
  }, [commands, isLoadingCommands, sessionScoped, compactSupported]);
}

/** Starts the discovery of commands for a new session's folder, and returns that folder. Null until it is known. */
export function usePrewarmCommandDiscovery(
  scope: SessionScope,
  projectId?: string,
  isWorktree?: boolean,
): string | null {
  const key = [scope, projectId, isWorktree].join('|');
  const [predicted, setPredicted] = useState<{ key: string; cwd: string | null }>({ key, cwd: null });
  if (predicted.key !== key) setPredicted({ key, cwd: null });
  useEffect(() => {
    let isCurrent = true;
    ipc
      .prewarmCommandDiscovery({ scope, projectId, isWorktree })
      .then(({ cwd }) => isCurrent && setPredicted({ key, cwd }))
      .catch(
        // The user can write a prompt without suggestions.
        (error: unknown) => console.warn('[availableCommands] command discovery failed:', loggableError(error)),
      );
    return () => void (isCurrent = false);
  }, [key, scope, projectId, isWorktree]);
  return predicted.key === key ? predicted.cwd : null;
}
