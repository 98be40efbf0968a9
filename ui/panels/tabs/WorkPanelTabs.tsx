// The strip of a session's tabs at the head of the work panel, with the "+" that opens further ones.
import { Plus, X } from 'lucide-react';
import { useEffect, useId, useLayoutEffect, useRef, type MouseEvent } from 'react';
import { browserViewId } from '@/shared/types/browserViews';
import { terminalPtyKey } from '@/shared/utils/ptyKeys';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { cn } from '@/ui/foundation/kit/cn';
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { CLOSES_AT_ONCE } from '@/ui/foundation/kit/menuClasses';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { prefersReducedMotion } from '@/ui/foundation/kit/reducedMotion';
import { rowStopProps, useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';
import { type WorkPanelSessionTabs, workTabLabel, type WorkTabInstance } from '@/ui/foundation/panel/workTabs';
import { showToast } from '@/ui/foundation/toast';
import { createTerminalLifecycle } from '../terminal/terminalLifecycle';
import { TAB_ICONS, terminalTargetForKind } from './tabKinds';
import { WorkPanelAddFileMenu, type WorkPanelAddFileMenuProps } from './WorkPanelAddFileMenu';

interface TabChipProps {
  tab: WorkTabInstance;
  elementId: string;
  isActive: boolean;
  /** The strip's stop for the Tab key. */
  isStop: boolean;
  onActivate(): void;
  onPin(): void;
  onClose(): void;
}

function TabChip({ tab, elementId, isActive, isStop, onActivate, onPin, onClose }: TabChipProps) {
  const Icon = TAB_ICONS[tab.kind];
  const label = workTabLabel(tab);
  const onMouseDown = (event: MouseEvent) => {
    if (event.button !== 1) return;
    event.preventDefault();
    onClose();
  };
  return (
    <div
      data-row={tab.id}
      data-active={isActive || undefined}
      onMouseDown={onMouseDown}
      className={cn(
        'group flex h-7 max-w-40 shrink-0 items-center rounded-md pr-1 transition-colors',
        isActive ? 'bg-selected' : 'text-muted-foreground hover:bg-hover hover:text-foreground',
      )}
    >
      <button
        type="button"
        role="tab"
        id={elementId}
        aria-selected={isActive}
        title={tab.path ?? tab.sourcePath ?? label}
        {...rowStopProps(isStop)}
        onClick={onActivate}
        onDoubleClick={onPin}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md pr-1.5 pl-2 -outline-offset-2"
      >
        <Icon className="size-3.5" />
        <span className={cn('truncate', tab.preview && 'pr-0.5 italic')}>{label}</span>
      </button>
      <button
        type="button"
        aria-label={`Close ${label}`}
        tabIndex={isStop ? 0 : -1}
        {...oncePerGesture(onClose)}
        className={cn(
          'grid size-5 shrink-0 place-items-center rounded-sm text-muted-foreground transition-colors',
          'hover:bg-selected hover:text-foreground [&_.lucide]:size-3.5',
        )}
      >
        <X />
      </button>
    </div>
  );
}

/** False when that fails: a tab that went all the same would leave its program running unseen. */
async function closeTerminal(tabKey: string, { id, kind }: WorkTabInstance): Promise<boolean> {
  try {
    await createTerminalLifecycle(tabKey, terminalPtyKey(tabKey, id), terminalTargetForKind(kind)).close();
    return true;
  } catch (error) {
    console.error('[WorkPanelTabs] terminalClose failed:', error);
    showToast('error', `The terminal could not be closed: ${errorMessage(error)}`);
    return false;
  }
}

/** Every way of turning the wheel scrolls sideways. */
function useSidewaysWheel(ref: React.RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const strip = ref.current;
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      strip?.scrollBy({ left: event.deltaX + event.deltaY, behavior: 'instant' });
    };
    // React's own listener could not keep the browser from scrolling too.
    strip?.addEventListener('wheel', onWheel, { passive: false });
    return () => strip?.removeEventListener('wheel', onWheel);
  }, [ref]);
}

/** A panel that gets narrower does not push the open tab out of sight. */
function useActiveInSight(ref: React.RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const strip = ref.current!;
    const observer = new ResizeObserver(() => {
      const tab = strip.querySelector('[data-active]')?.getBoundingClientRect();
      const { left, right } = strip.getBoundingClientRect();
      if (tab) strip.scrollLeft += Math.min(0, tab.left - left) + Math.max(0, tab.right - right);
    });
    observer.observe(strip);
    return () => observer.disconnect();
  }, [ref]);
}

interface WorkPanelTabsProps extends Omit<WorkPanelAddFileMenuProps, 'onOpen'> {
  tabs: WorkPanelSessionTabs;
  /** The user has opened or picked the tab. */
  onPick(tabId: string): void;
}

/** Keyed by the session: another one's strip begins anew. */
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
  useSidewaysWheel(stripRef);
  useActiveInSight(stripRef);
  const { stop, listProps } = useRowFocus(
    instances.map(({ id }) => id),
    activeTabId,
    { horizontal: true, staysPut: true },
  );

  /** Closing takes the element away that had the focus. */
  const keepFocus = () => {
    if (document.activeElement !== document.body) return;
    const stop = stripRef.current?.querySelector<HTMLElement>('[data-row-stop]') ?? addRef.current;
    stop?.focus({ preventScroll: true });
  };

  /** By the menu, which keeps the focus until it has closed. */
  const opened = useRef<string>(undefined);
  const onMenuClosed = (event: Event) => {
    event.preventDefault();
    keepFocus();
    if (opened.current) onPick(opened.current);
    opened.current = undefined;
  };

  const last = useRef<{ count: number; activeTabId: string }>(null);
  useLayoutEffect(() => {
    const strip = stripRef.current;
    const before = last.current;
    last.current = { count: instances.length, activeTabId };
    if (before && instances.length === 0) keepFocus();
    const behavior = before && !prefersReducedMotion() ? 'smooth' : 'instant';
    if (before && instances.length > before.count) strip?.scrollTo({ left: strip.scrollWidth, behavior });
    else if (activeTabId !== before?.activeTabId)
      strip?.querySelector('[data-active]')?.scrollIntoView({ block: 'nearest', behavior });
  }, [instances.length, activeTabId]);

  return (
    <div className="flex min-w-0 flex-1 items-center gap-1">
      <div ref={stripRef} className="scrollbar-none min-w-0 overflow-x-auto">
        {/* A tab list may hold only tabs, so it names them and does not wrap them with their close buttons. */}
        <div
          role="tablist"
          aria-label="Work panel"
          aria-owns={instances.map((_, index) => elementId(index)).join(' ')}
        />
        <div {...listProps} className="flex w-max gap-0.5">
          {instances.map((tab, index) => (
            <TabChip
              key={tab.id}
              tab={tab}
              elementId={elementId(index)}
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
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton ref={addRef} label="Open new tab" icon={<Plus />} withTooltip={false} className="size-7 p-0" />
        </DropdownMenuTrigger>
        <DropdownMenuContent
          align="start"
          onCloseAutoFocus={onMenuClosed}
          className={cn('w-64 max-w-[min(24rem,100vw-2rem)]', CLOSES_AT_ONCE)}
        >
          <WorkPanelAddFileMenu {...menu} onOpen={(tabId) => (opened.current = tabId)} />
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}
