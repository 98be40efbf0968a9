// The element of one message. Its hidden heading names the speaker and lets screen readers jump from message to
// message.
import type { ReactNode } from 'react';
import { MESSAGE_ROW_ATTR } from '@/shared/constants/app';
import { cn } from '@/ui/foundation/kit/cn';
import { SpokenText } from '@/ui/foundation/kit/SpokenText';
import type { TimelineMessage } from '@/ui/foundation/session/types';

interface MessageFrameProps {
  id: string;
  role: TimelineMessage['role'];
  className?: string;
  children: ReactNode;
}

export const MessageFrame = ({ id, role, className, children }: MessageFrameProps) => (
  <div {...{ [MESSAGE_ROW_ATTR]: id }} className={cn('relative', className)}>
    <SpokenText as="h2">{role === 'user' ? 'You' : 'Vexel'}</SpokenText>
    {children}
  </div>
);
