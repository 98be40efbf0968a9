// The pieces that the cards of the agent's work are made of.
import { useState, type ReactNode } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import type { ToolCallState } from '@/ui/foundation/session/types';
import { toolTitle } from './toolVerbs';

export interface WorkCardProps {
  /** The card comes in with a movement; only its first value counts. */
  animate?: boolean;
  /** The user opened the card; closing it isn't told. */
  onUserExpand?: () => void;
}

/** The frame of every card. */
export function ToolCallShell({ animate = false, children }: { animate?: boolean; children: ReactNode }) {
  const [enters] = useState(animate);
  return <div className={cn('flex min-w-0 flex-col', enters && 'animate-rise-in')}>{children}</div>;
}

export function ToolCallTitle({ call }: { call: Pick<ToolCallState, 'name' | 'status' | 'args'> }) {
  const isWorking = call.status === 'pending' || call.status === 'running';
  return (
    <>
      <span className="truncate">{toolTitle(call)}</span>
      {call.status === 'error' && <span className="text-destructive">Error</span>}
      {isWorking && <Spinner size="sm" className="text-muted-foreground" />}
    </>
  );
}

/** One line of a command or path, cut where the room ends. */
export const SummaryLine = ({ text, title = text }: { text: string; title?: string }) => (
  <div title={title} className="truncate font-mono text-xs leading-5 text-muted-foreground">
    {text}
  </div>
);

export const FilePath = ({ path }: { path: string }) => path !== '' && <SummaryLine text={path} />;

export const hasErrorText = ({ status, content }: ToolCallState): boolean =>
  status === 'error' && content.trim() !== '';

/** Whether a card that only the user opens is open, and its toggle. */
export function useDetailsToggle(onUserExpand: WorkCardProps['onUserExpand']): [boolean, () => void] {
  const [open, setOpen] = useState(false);
  const toggle = () => {
    if (!open) onUserExpand?.();
    setOpen(!open);
  };
  return [open, toggle];
}
