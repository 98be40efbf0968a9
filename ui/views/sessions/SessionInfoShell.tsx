// The header of an open session: its title and its working folder.
import type { ReactNode } from 'react';
import { MiddleEllipsisText } from '@/ui/foundation/kit/MiddleEllipsisText';
import { copyPath } from '@/ui/foundation/kit/shellActions';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { SidebarExpandButton } from './sidebarControls';

interface SessionInfoShellProps {
  title: string;
  sessionPath: string | null;
  /** Shown at the right end. */
  children?: ReactNode;
}

export function SessionInfoShell({ title, sessionPath, children }: SessionInfoShellProps) {
  const isSidebarHidden = useUiStore((state) => state.sidebarCollapsed[state.activeAppMode]);
  return (
    <header className="flex h-12 shrink-0 items-center gap-2 border-b px-4">
      {isSidebarHidden && (
        <span className="-ml-2 flex">
          <SidebarExpandButton />
        </span>
      )}
      <h1 title={title} className="max-w-1/2 shrink-0 truncate font-medium">
        {title}
      </h1>
      {sessionPath && (
        <button
          type="button"
          aria-label="Copy session path"
          title={sessionPath}
          onClick={() => void copyPath(sessionPath, 'Failed to copy path')}
          className="flex max-w-80 min-w-0 overflow-hidden rounded-sm px-1.5 py-0.5 font-mono text-xs text-muted-foreground transition-colors hover:bg-hover hover:text-foreground"
        >
          <MiddleEllipsisText text={sessionPath} />
        </button>
      )}
      {children && <div className="ml-auto flex shrink-0 items-center gap-2">{children}</div>}
    </header>
  );
}
