// The view of the mode on screen. It is made anew at every change of mode: what must last lives in the stores.
import { useEffect } from 'react';
import { ipc } from '@/ui/foundation/ipc';
import {
  ChatModeSessionProvider,
  CodeModeSessionProvider,
  DesignModeSessionProvider,
  useSessionStore,
} from '@/ui/foundation/session/modeSession';
import { activeSession } from '@/ui/foundation/session/sessionRecord';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { ChatViewContainer } from '../chat/ChatViewContainer';
import { CodeViewContainer } from '../code/CodeViewContainer';
import { DesignViewContainer } from '../design/DesignViewContainer';
import { SubagentRequests } from './SubagentRequests';

const LISTS_WAIT_MS = 1000;

/** Thousands of sessions take a while: what is on screen goes first, and has come once the tabs are told. */
function askForLists(): () => void {
  const stop = () => {
    unsubscribe();
    clearTimeout(timer);
  };
  const ask = () => {
    stop();
    // Answered by `sessionMetasChanged` too, which fills the lists.
    ipc.listSessionsMeta().catch(() => {});
  };
  const unsubscribe = ipc.onMessage(({ type }) => {
    if (type === 'tabState') ask();
  });
  const timer = setTimeout(ask, LISTS_WAIT_MS);
  return stop;
}

/** A conversation on screen no longer needs to call for attention; a question that waits in it still does. */
function MarkSeen() {
  const sessionId = useSessionStore((state) =>
    activeSession(state)?.timelineHydrated ? state.activeSessionId : undefined,
  );
  useEffect(() => {
    if (sessionId) ipc.markSessionSeen(sessionId).catch(() => {});
  }, [sessionId]);
  return null;
}

const VIEWS = {
  chat: [ChatModeSessionProvider, ChatViewContainer],
  design: [DesignModeSessionProvider, DesignViewContainer],
  code: [CodeModeSessionProvider, CodeViewContainer],
} as const;

export function ViewSession() {
  useEffect(askForLists, []);
  const [Provider, View] = VIEWS[useUiStore((state) => state.activeAppMode)];

  return (
    <div className="min-h-0 flex-1">
      <Provider>
        <View />
        <SubagentRequests />
        <MarkSeen />
      </Provider>
    </div>
  );
}
