// Shown in place of a conversation: a vertically centred composer that starts a new one.
import type { ReactNode } from 'react';
import { GUTTERED_COLUMN_CLASS } from '@/ui/composer/column';
import { cn } from '@/ui/foundation/kit/cn';
import { ConfigStatusBanner } from '@/ui/timeline/banners/ConfigStatusBanner';
import { RestartPendingBanner } from '@/ui/timeline/banners/RestartPendingBanner';

export const NewSessionScreen = ({ children }: { children: ReactNode }) => (
  <>
    <ConfigStatusBanner />
    {/* Centres the composer, but places it higher in a low window, where notices need the space below. */}
    <div className={cn(GUTTERED_COLUMN_CLASS, 'min-h-0 flex-1 before:flex-1 low:before:flex-[0.5]')}>
      <RestartPendingBanner />
      {children}
    </div>
  </>
);
