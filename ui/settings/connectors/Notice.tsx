// What went wrong with a connector, in a sentence or in the long words of whoever refused, and what can be done about it.
import type { ReactNode } from 'react';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';

interface NoticeProps {
  variant: 'destructive' | 'warning';
  headline: string;
  children: ReactNode;
  /** Stands at the end. */
  button?: ReactNode;
}

export const Notice = ({ variant, headline, children, button }: NoticeProps) => (
  <Alert variant={variant} className="grid-cols-[1fr_auto] items-center gap-x-3">
    <AlertDescription className="max-h-40 overflow-y-auto">
      <strong className="font-semibold">{headline}</strong>{' '}
      <span className="inline-block first-letter:uppercase">{children}</span>
    </AlertDescription>
    {button}
  </Alert>
);
