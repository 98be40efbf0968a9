// Shown in place of a session in the modes whose sessions belong to projects.
import { EmptyStateComposer } from '@/ui/composer/EmptyStateComposer';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { startSession } from './composeSubmit';
import { NewSessionScreen } from './NewSessionScreen';
import { SidebarExpandButton } from './sidebarControls';

interface NewSessionPaneProps {
  mode: 'code' | 'design';
  hasSidebar: boolean;
  /**
   * True only once it is certain that there is no session. Otherwise a session could appear later and replace the
   * composer with the text typed into it.
   */
  isEmpty: boolean;
}

export function NewSessionPane({ mode, hasSidebar, isEmpty }: NewSessionPaneProps) {
  const isSidebarHidden = useUiStore((state) => state.sidebarCollapsed[mode]);
  return (
    <main className="relative flex h-full min-w-0 flex-col">
      {hasSidebar && isSidebarHidden && (
        <div className="absolute top-2 left-2 z-10 flex">
          <SidebarExpandButton />
        </div>
      )}
      <NewSessionScreen>{isEmpty && <EmptyStateComposer mode={mode} onSubmit={startSession} />}</NewSessionScreen>
    </main>
  );
}
