// Marks a preview, so that the window's context menu can copy its file or the selected text to the chat.
import { type ReactNode, useEffect, useId } from 'react';
import { COPY_TO_CHAT_ATTR } from '@/shared/constants/app';
import { registerCopyToChatTarget } from '@/ui/foundation/panel/copyToChat';

interface CopyToChatAreaProps {
  sessionId: string;
  filePath: string;
  /** Without a folder, nothing can be attached. */
  cwd: string | null;
  children: ReactNode;
}

export function CopyToChatArea({ sessionId, filePath, cwd, children }: CopyToChatAreaProps) {
  const id = useId();
  useEffect(() => {
    if (cwd === null) return;
    registerCopyToChatTarget(id, { sessionId, filePath, cwd });
    return () => registerCopyToChatTarget(id, null);
  }, [id, sessionId, filePath, cwd]);
  return (
    <div {...(cwd !== null && { [COPY_TO_CHAT_ATTR]: id })} className="contents">
      {children}
    </div>
  );
}
