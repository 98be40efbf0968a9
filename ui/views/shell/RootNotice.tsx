// The common layout of all screens that replace the application: a few centred lines and one button.
import { type ReactNode, useEffect } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { dismissNotices } from '@/ui/foundation/toast';

interface RootNoticeProps {
  title: string;
  /** The button's text and what it does. */
  action: string;
  onAction(): void;
  testId?: string;
  children?: ReactNode;
}

export function RootNotice({ title, action, onAction, testId, children }: RootNoticeProps) {
  // Notices aren't visible while this screen is open. Those that arrive report the same problem, so drop them when the
  // screen closes.
  useEffect(() => dismissNotices, []);
  return (
    <main
      data-testid={testId}
      className="app-drag grid min-h-screen place-items-center overflow-auto bg-background p-8 text-foreground"
    >
      <div className="app-no-drag flex w-full max-w-lg animate-fade-in flex-col items-center gap-3 text-center text-base">
        <h1 className="text-xl font-semibold">{title}</h1>
        {children}
        <Button className="mt-3" onClick={onAction}>
          {action}
        </Button>
      </div>
    </main>
  );
}

/** A path, command or error message, shown exactly as it is. */
export const Verbatim = ({ children }: { children: ReactNode }) => (
  <code
    className={cn(
      'inline-block max-w-full rounded-sm bg-selected px-1.5 py-0.5 font-mono text-xs',
      'wrap-anywhere whitespace-pre-wrap select-text',
    )}
  >
    {children}
  </code>
);
