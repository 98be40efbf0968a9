// Marks a preview whose file, and what is selected in it, the window's context menu can hand to the chat.
import { type ReactNode, useEffect, useId } from 'react';
import { COPY_TO_CHAT_ATTR } from '@/shared/constants/app';
import { registerCopyToChatTarget } from '@/ui/foundation/panel/copyToChat';

interface CopyToChatAreaProps {
  sessionId: string;
  filePath: string;
  /** Without a folder there is nothing to attach. */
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
