// The view of the mode on screen. It is made anew at every change of mode: what must last lives in the stores.
import { useEffect } from 'react';
import { ipc } from '@/ui/foundation/ipc';
import { ChatModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { ChatViewContainer } from '../chat/ChatViewContainer';

export function ViewSession() {
  useEffect(() => {
    // Answered by `sessionMetasChanged` too, which fills the lists.
    ipc.listSessionsMeta().catch(() => {});
  }, []);

  return (
    <div className="min-h-0 flex-1">
      <ChatModeSessionProvider>
        <ChatViewContainer />
      </ChatModeSessionProvider>
    </div>
  );
}
