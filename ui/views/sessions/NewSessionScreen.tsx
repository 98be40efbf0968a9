// What shows in place of a conversation: the composer that begins one, in the middle.
import type { ReactNode } from 'react';
import { GUTTERED_COLUMN_CLASS } from '@/ui/composer/column';
import { cn } from '@/ui/foundation/kit/cn';
import { ConfigStatusBanner } from '@/ui/timeline/banners/ConfigStatusBanner';
import { RestartPendingBanner } from '@/ui/timeline/banners/RestartPendingBanner';

export const NewSessionScreen = ({ children }: { children: ReactNode }) => (
  <>
    <ConfigStatusBanner />
    {/* The room above; the composer itself ends with as much below, and in a low window with more: notices stand there. */}
    <div className={cn(GUTTERED_COLUMN_CLASS, 'min-h-0 flex-1 before:flex-1 low:before:flex-[0.5]')}>
      <RestartPendingBanner />
      {children}
    </div>
  </>
);
