// The parts that the cards of the agent's work have in common.
import { useState, type MouseEvent, type ReactNode } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import type { FileRef } from '@/ui/components/markdown/fileReferences';
import { useHasLocalFiles, useOpenFileRef } from '@/ui/components/workspace/openFile';
import { cn } from '@/ui/foundation/kit/cn';
import { PathText } from '@/ui/foundation/kit/PathText';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import type { ToolCallState } from '@/ui/foundation/session/types';
import { type TitledCall, toolTitle } from './toolVerbs';

export interface WorkCardProps {
  /** Animates the card when it appears. Only the first value counts. */
  animate?: boolean;
  /** Called when the user opens the card, but not when the user closes it. */
  onUserExpand?: () => void;
}

/** The frame of every card. */
export function ToolCallShell({ animate = false, children }: { animate?: boolean; children: ReactNode }) {
  const [enters] = useState(animate);
  return <div className={cn('flex min-w-0 flex-col', enters && 'animate-rise-in')}>{children}</div>;
}

export function ToolCallTitle({ call }: { call: TitledCall }) {
  const isWorking = call.status === 'pending' || call.status === 'running';
  return (
    <>
      <span className="truncate">{showInvisibleCharacters(toolTitle(call))}</span>
      {call.status === 'error' && <span className="text-destructive">Error</span>}
      {isWorking && <Spinner size="sm" className="text-muted-foreground" />}
    </>
  );
}

interface SummaryLineProps {
  text: string;
  title?: string;
}

const SUMMARY = 'font-mono text-xs leading-5 text-muted-foreground';

/** One line of a command, truncated to the available width. */
export const SummaryLine = ({ text, title = text }: SummaryLineProps) => (
  <div title={showInvisibleCharacters(title)} className={cn('truncate', SUMMARY)}>
    {showInvisibleCharacters(text)}
  </div>
);

/** A path that can't be opened, because its folder is unknown or because it is on another machine. */
export const FilePath = ({ path }: { path: string }) => path !== '' && <PathText path={path} className={SUMMARY} />;

interface FileLinkProps {
  fileRef: FileRef;
  /** The path as the user sees it. */
  text: string;
  /** The session's folder. */
  cwd: string | undefined;
}

export function FileLink({ fileRef, text, cwd }: FileLinkProps) {
  const open = useOpenFileRef(cwd);
  const hasLocalFiles = useHasLocalFiles();
  if (!hasLocalFiles) return <FilePath path={text} />;
  const onClick = (event: MouseEvent) => {
    event.stopPropagation();
    void open(fileRef);
  };
  return (
    <button
      type="button"
      onClick={onClick}
      className={cn(
        SUMMARY,
        'block w-fit max-w-full rounded-sm underline-offset-3 transition-colors select-text hover:text-foreground hover:underline',
      )}
    >
      <PathText path={text} />
    </button>
  );
}

export const hasErrorText = ({ status, content }: ToolCallState): boolean =>
  status === 'error' && content.trim() !== '';

/** For a card that only the user opens: returns whether it is open, and a function that toggles it. */
export function useDetailsToggle(onUserExpand: WorkCardProps['onUserExpand']): [boolean, () => void] {
  const [open, setOpen] = useState(false);
  const toggle = () => {
    if (!open) onUserExpand?.();
    setOpen(!open);
  };
  return [open, toggle];
}
