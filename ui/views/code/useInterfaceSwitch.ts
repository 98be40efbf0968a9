// Switches a code session between its two interfaces: the chat, and the agent's own terminal interface. Both
// continue the same conversation, so one has to end before the other starts: two agents would write to the same log.
import { useCallback, useEffect, useState } from 'react';
import type { CodeMode, SessionMeta } from '@/shared/types/session';
import { cliPtyKey } from '@/shared/utils/ptyKeys';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { isTurnLive, updateKnownSession } from '@/ui/foundation/session/sessionRecord';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import { runningBackgroundTasks } from '@/ui/foundation/session/toolCallEvents';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { showToast } from '@/ui/foundation/toast';
import { hasCompactionActivity } from '@/ui/timeline/composer/routeComposerAction';

interface Handoff {
  to: CodeMode;
  /** Why the other interface could not be ended. */
  error?: string;
}

const codeStore = () => streamStoreForScope('code');

/** Ignores failures: the terminal's agent has to start in any case, because the user asked for it. */
async function leaveChat(sessionId: string): Promise<void> {
  await ipc.cancelAcpSession(sessionId).catch(() => {});
  await ipc.invalidateAcpSession(sessionId).catch(() => {});
  updateKnownSession(codeStore(), sessionId, (session) => ({
    ...session,
    streamPhase: 'idle',
    awaitingResponse: false,
  }));
}

async function leaveTerminal(sessionId: string): Promise<void> {
  // Any error is older than what was said in the terminal. It may even ask the user to switch to the chat.
  updateKnownSession(codeStore(), sessionId, (chat) => ({ ...chat, error: undefined }));
  await ipc.terminalClose(sessionId, cliPtyKey(sessionId)).catch(failWith('Failed to connect to chat.'));
  // Load the conversation again, because the agent's log now contains what was said in the terminal.
  await ipc.requestTabState('code').catch(failWith('Failed to load chat messages.'));
}

const failWith =
  (fallback: string) =>
  (error: unknown): never => {
    throw new Error(errorMessage(error) || fallback);
  };

/** Rejects if the record still has the old mode, because the page would then return to it. */
async function storeMode({ id, projectId, lastUserPromptAt }: SessionMeta, codeMode: CodeMode): Promise<void> {
  const { sessions } = codeStore().getState();
  // The terminal would start with an unsent first prompt as it was before the user edited it.
  const live = sessions[id];
  const isUnsent = codeMode === 'cli' && !lastUserPromptAt && live !== undefined;
  const patch = { codeMode, ...(isUnsent && { firstPrompt: '' }) };
  const stored = await useSessionDataStore.getState().updateSession(projectId, id, patch);
  if (stored.codeMode !== codeMode) throw new Error('Your choice could not be saved.');
}

export interface InterfaceSwitch {
  /** A switch is in progress or has failed. */
  isBusy: boolean;
  /** The current interface can't be shown until the other one has ended. */
  isWaiting: boolean;
  error: string | undefined;
  /** The interface that the user is asked to confirm. */
  unconfirmed: CodeMode | undefined;
  request(to: CodeMode): void;
  confirm(): void;
  cancel(): void;
  retry(): void;
  dismiss(): void;
}

/** Serves a single session: mount a new instance for another one. */
export function useInterfaceSwitch(session: SessionMeta): InterfaceSwitch {
  const { id, codeMode } = session;
  const [unconfirmed, setUnconfirmed] = useState<CodeMode>();
  /** The session at mount time. After a reload, its other interface may still be running and has to end first. */
  const [opened] = useState(session);
  const [handoff, setHandoff] = useState<Handoff | undefined>(
    codeMode === 'cli' && session.acpSessionId ? { to: 'cli' } : undefined,
  );

  const enter = useCallback(
    async (to: CodeMode) => {
      setHandoff({ to });
      try {
        await (to === 'cli' ? leaveChat(id) : leaveTerminal(id));
        setHandoff(undefined);
      } catch (error) {
        setHandoff({ to, error: errorMessage(error) });
      }
    },
    [id],
  );

  useEffect(() => {
    if (opened.codeMode === 'cli') {
      if (opened.acpSessionId) void leaveChat(id).then(() => setHandoff(undefined));
      return;
    }
    ipc.ptyList().then(
      (keys) => {
        if (keys.includes(cliPtyKey(id))) void enter('chat');
      },
      () => {},
    );
  }, [enter, id, opened]);

  async function perform(to: CodeMode) {
    setHandoff({ to });
    try {
      await storeMode(session, to);
    } catch (error) {
      setHandoff(undefined);
      showToast('error', `The interface could not be switched. ${errorMessage(error)}`);
      return;
    }
    await enter(to);
  }

  return {
    isBusy: handoff !== undefined,
    isWaiting: handoff?.to === codeMode,
    error: handoff?.error,
    unconfirmed,
    request(to) {
      if (to === codeMode || handoff) return;
      const state = codeStore().getState();
      const live = state.sessions[id];
      const isWorking = (live && isTurnLive(live)) || hasCompactionActivity(live);
      if (to === 'chat' || isWorking || runningBackgroundTasks(state, id).length > 0) setUnconfirmed(to);
      else void perform(to);
    },
    confirm() {
      setUnconfirmed(undefined);
      if (unconfirmed) void perform(unconfirmed);
    },
    cancel: () => setUnconfirmed(undefined),
    retry: () => void enter('chat'),
    dismiss: () => setHandoff(undefined),
  };
}
