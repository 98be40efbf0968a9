// A problem with a connector: a headline, details that may be long, and a button to solve it.
import type { ReactNode } from 'react';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';

interface NoticeProps {
  variant: 'destructive' | 'warning';
  headline: string;
  children: ReactNode;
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
