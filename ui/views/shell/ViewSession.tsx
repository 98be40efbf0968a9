// The view of the current mode. It is remounted on every change of mode, so lasting state belongs in the stores.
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

/** Clears the "Needs you" status of the conversation on screen, unless a question still waits in it. */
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
