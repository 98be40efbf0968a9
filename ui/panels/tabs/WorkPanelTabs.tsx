// The strip of a session's tabs at the top of the work panel, with the "+" that opens more.
import { Plus } from 'lucide-react';
import { useId, useLayoutEffect, useRef } from 'react';
import { browserViewId } from '@/shared/types/browserViews';
import { terminalPtyKey } from '@/shared/utils/ptyKeys';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { SEARCHED_SURFACE } from '@/ui/foundation/kit/MenuSearchField';
import { prefersReducedMotion } from '@/ui/foundation/kit/reducedMotion';
import { TabChip, useTabStrip } from '@/ui/foundation/kit/tabStrip';
import { useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';
import { type WorkPanelSessionTabs, workTabLabel, type WorkTabInstance } from '@/ui/foundation/panel/workTabs';
import { showToast } from '@/ui/foundation/toast';
import { createTerminalLifecycle } from '../terminal/terminalLifecycle';
import { TAB_ICONS, terminalTargetForKind } from './tabKinds';
import { WorkPanelAddFileMenu, type WorkPanelAddFileMenuProps } from './WorkPanelAddFileMenu';

function iconOf({ kind }: WorkTabInstance) {
  const Icon = TAB_ICONS[kind];
  return <Icon className="size-3.5" />;
}

/**
 * Returns false if the terminal could not be closed. Its tab then has to stay, because its program is still running.
 */
async function closeTerminal(tabKey: string, { id, kind }: WorkTabInstance): Promise<boolean> {
  try {
    await createTerminalLifecycle(tabKey, terminalPtyKey(tabKey, id), terminalTargetForKind(kind)).close();
    return true;
  } catch (error) {
    console.error('[WorkPanelTabs] terminalClose failed:', loggableError(error));
    showToast('error', `The terminal could not be closed: ${errorMessage(error)}`);
    return false;
  }
}

/** Whether the start of the tab is in view. If not, the user has scrolled to other tabs. */
function showsStart(strip: Element, tab: Element): boolean {
  const { left, right } = strip.getBoundingClientRect();
  const start = tab.getBoundingClientRect().left;
  return left <= start && start < right;
}

interface WorkPanelTabsProps extends Omit<WorkPanelAddFileMenuProps, 'onOpen' | 'onBrowse'> {
  tabs: WorkPanelSessionTabs;
  /** Called when the user has opened or selected the tab. */
  onPick(tabId: string): void;
}

/** Use the session as its key, so that each session has its own strip. */
export function WorkPanelTabs({ tabs: { instances, activeTabId }, onPick, ...menu }: WorkPanelTabsProps) {
  const { tabKey } = menu;
  const { setActiveTab, pinFileTab, closeTab } = useWorkPanelStore((state) => state);
  const closeInstance = async (tab: WorkTabInstance) => {
    const isTerminal = tab.kind === 'terminal' || tab.kind === 'remote-terminal';
    if (tab.kind === 'browser') void ipc.browserClose(browserViewId(tabKey, tab.id));
    if (!isTerminal || (await closeTerminal(tabKey, tab))) closeTab(tabKey, tab.id);
  };
  const elementIds = useId();
  const elementId = (index: number) => `${elementIds}${index}`;
  const stripRef = useRef<HTMLDivElement>(null);
  const addRef = useRef<HTMLButtonElement>(null);
  useTabStrip(stripRef, activeTabId);
  const { stop, listProps } = useRowFocus(
    instances.map(({ id }) => id),
    activeTabId,
    { horizontal: true, noAutoScroll: true },
  );

  /** Closing a tab removes the element that had the focus. */
  const keepFocus = () => {
    if (document.activeElement !== document.body) return;
    const stop = stripRef.current?.querySelector<HTMLElement>('[data-row-stop]') ?? addRef.current;
    stop?.focus({ preventScroll: true });
  };

  /** The file dialog returns the focus to where it was, so it only opens once the menu has returned the focus. */
  const browse = useRef<() => void>(undefined);
  const tabBefore = useRef<string>(undefined);
  const onMenuClosed = (event: Event) => {
    event.preventDefault();
    const isSameTab = last.current?.activeTabId === tabBefore.current;
    if (isSameTab && document.activeElement === document.body) addRef.current?.focus({ preventScroll: true });
    keepFocus();
    browse.current?.();
    browse.current = undefined;
  };

  const labels = instances.map(workTabLabel).join();
  const last = useRef<{ count: number; activeTabId: string }>(null);
  useLayoutEffect(() => {
    const strip = stripRef.current!;
    const tab = strip.querySelector('[data-active]');
    const before = last.current;
    last.current = { count: instances.length, activeTabId };
    if (before && instances.length === 0) keepFocus();
    const behavior = before && !prefersReducedMotion() ? 'smooth' : 'instant';
    if (before && instances.length > before.count) strip.scrollTo({ left: strip.scrollWidth, behavior });
    // When a page gets a longer title, the end of the active tab can slip out of view.
    else if (tab && (activeTabId !== before?.activeTabId || showsStart(strip, tab)))
      tab.scrollIntoView({ block: 'nearest', behavior });
  }, [instances.length, activeTabId, labels]);

  return (
    <div className="flex min-w-0 flex-1 items-center gap-1">
      <div ref={stripRef} className="scrollbar-none min-w-0 scroll-px-4 overflow-x-auto">
        {/* A tab list may only contain tabs, so it refers to them by id instead of containing them and their close
            buttons. */}
        <div
          role="tablist"
          aria-label="Work panel"
          aria-owns={instances.map((_, index) => elementId(index)).join(' ')}
        />
        <div {...listProps} className="flex w-max gap-0.5">
          {instances.map((tab, index) => (
            <TabChip
              key={tab.id}
              id={tab.id}
              elementId={elementId(index)}
              icon={iconOf(tab)}
              label={workTabLabel(tab)}
              title={tab.path ?? tab.sourcePath}
              isPreview={tab.preview}
              isActive={tab.id === activeTabId}
              isStop={tab.id === stop}
              onActivate={() => {
                setActiveTab(tabKey, tab.id);
                onPick(tab.id);
              }}
              onPin={() => pinFileTab(tabKey, tab.id)}
              onClose={() => void closeInstance(tab)}
            />
          ))}
        </div>
      </div>
      <DropdownMenu onOpenChange={(open) => open && (tabBefore.current = activeTabId)}>
        <DropdownMenuTrigger asChild>
          <IconButton ref={addRef} label="Open new tab" icon={<Plus />} withTooltip={false} className="size-7 p-0" />
        </DropdownMenuTrigger>
        <DropdownMenuContent
          {...(!menu.isRemote && SEARCHED_SURFACE)}
          align="start"
          onCloseAutoFocus={onMenuClosed}
          className="w-64 max-w-[min(24rem,100vw-2rem)]"
        >
          <WorkPanelAddFileMenu {...menu} onOpen={onPick} onBrowse={(open) => (browse.current = open)} />
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}
