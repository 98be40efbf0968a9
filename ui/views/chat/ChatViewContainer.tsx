// The chat mode.
import { useEffect } from 'react';
import { ipc } from '@/ui/foundation/ipc';
import { ChatView } from './ChatView';

export function ChatViewContainer() {
  useEffect(() => {
    // Answered by the open tabs and the conversation of the active one.
    ipc.requestTabState('chat').catch((error: unknown) => console.error('[ChatViewContainer] requestTabState failed:', error));
  }, []);
  return <ChatView />;
}
