// The sidebar of a mode that groups its sessions into collapsible sections.
import { Archive, ChevronRight, Ellipsis, Trash2 } from 'lucide-react';
import { useCallback, useLayoutEffect, useMemo, useRef, useState, type ReactElement, type ReactNode } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { isProjectGroupSectionKey } from '@/shared/utils/projects';
import { startComposing } from '@/ui/composer/launch/projectState';
import { useFocusAfterList } from '@/ui/foundation/exitToConversation';
import { cn } from '@/ui/foundation/kit/cn';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '@/ui/foundation/kit/DropdownMenu';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { useMenuChoice } from '@/ui/foundation/kit/useMenuChoice';
import { useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useSessionScope, useSessionStore } from '@/ui/foundation/session/modeSession';
import { EMPTY_SESSIONS } from '@/ui/foundation/stores/sessionLists';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { SIDEBAR_TESTID, USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { ClearArchiveDialog, DeleteSessionDialog } from './ArchiveDialogs';
import { LongList } from './LongList';
import { openSession } from './openSession';
import { SessionItem } from './SessionItem';
import { NewEntityButton, SidebarCollapseButton, SidebarSearchButton } from './sidebarControls';
import type { SessionSidebarViewModel } from './useSessionSidebar';
import { useSidebarCollapsedSections } from './useSidebarCollapsedSections';
import { useSteadyOrder } from './useSteadyOrder';

export interface SidebarSection {
  key: string;
  label: string;
  icon?: ReactElement;
  /** Shown at the right end of the section's header. */
  menu?: ReactNode;
}

export const ARCHIVE_SECTION: SidebarSection = {
  key: 'archive',
  label: 'Archive',
  icon: <Archive className="size-3.5" />,
};

/** Shows a section's menu button only while the section is hovered, the button is focused, or its menu is open. */
export const WITH_SECTION =
  'opacity-0 group-hover/section:opacity-100 focus-visible:opacity-100 data-[state=open]:opacity-100 ' +
  '[@media(hover:none)]:opacity-100';

/** How many rows a long project group shows before the user expands it. */
const PROJECT_GROUP_ROW_LIMIT = 5;

/**
 * Always includes the active session: if it would be hidden, it comes first. Also includes the session that the user is
 * renaming, because the composer would receive the rest of the name if the field disappeared.
 */
export function windowProjectGroupSessions(
  sessions: readonly SessionMeta[],
  activeSessionId: string | undefined,
  open: boolean,
  renamedId?: string,
  limit = PROJECT_GROUP_ROW_LIMIT,
): { visible: readonly SessionMeta[]; hiddenCount: number } {
  if (open || sessions.length <= limit) return { visible: sessions, hiddenCount: 0 };
  const active = sessions.findIndex(({ id }) => id === activeSessionId);
  const visible = active >= limit ? [sessions[active]!, ...sessions.slice(0, limit - 1)] : sessions.slice(0, limit);
  const renamed = sessions.find(({ id }) => id === renamedId);
  if (renamed && !visible.includes(renamed)) visible.push(renamed);
  return { visible, hiddenCount: sessions.length - visible.length };
}

export function SessionHeader({ label }: { label: string }) {
  const scope = useSessionScope();
  const isComposing = useSessionStore((state) => !state.activeSessionId);
  return (
    <div className="flex shrink-0 items-center p-2">
      <NewEntityButton label={label} onClick={() => startComposing(scope)} active={isComposing} />
      <SidebarSearchButton />
      <SidebarCollapseButton />
    </div>
  );
}

interface ArchiveSectionMenuProps {
  disabled: boolean;
  onClearArchive(): void;
}

function ArchiveSectionMenu({ disabled, onClearArchive }: ArchiveSectionMenuProps) {
  const { button, choose, onCloseAutoFocus } = useMenuChoice();
  return (
    <DropdownMenu modal={false}>
      <DropdownMenuTrigger asChild disabled={disabled}>
        <IconButton
          ref={button}
          icon={<Ellipsis />}
          label="Archive options"
          size="sm"
          withTooltip={false}
          className={cn('mr-0.5', WITH_SECTION)}
        />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" onCloseAutoFocus={onCloseAutoFocus}>
        <DropdownMenuItem onSelect={choose(onClearArchive)}>
          <Trash2 />
          Clear archive…
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface RowsOptions {
  /** Undefined while the user is composing a new session. */
  activeSessionId: string | undefined;
  /** Whether rows can be pinned. */
  pinning?: boolean;
}

interface SessionSidebarProps extends RowsOptions {
  sections: readonly SidebarSection[];
  /** The sessions of each section, by its key and in display order. */
  grouped: Readonly<Record<string, readonly SessionMeta[]>>;
  /** Stays in place while the list scrolls. */
  header: ReactNode;
  navigationHeader?: ReactNode;
  sidebarViewModel: SessionSidebarViewModel;
  /** Called after the user has selected a session in the sidebar. */
  onSessionActivated?(session: SessionMeta, sectionKey: string): void;
}

export function SessionSidebar({
  sections,
  grouped,
  header,
  navigationHeader,
  sidebarViewModel,
  onSessionActivated,
  ...rowsOptions
}: SessionSidebarProps) {
  const scope = useSessionScope();
  const { isCollapsed, setSectionCollapsed } = useSidebarCollapsedSections(scope);
  const { activeSessionId } = rowsOptions;
  const list = useRef<HTMLDivElement>(null);
  const isListed = sections.some(
    ({ key }) => !isCollapsed(key) && grouped[key]?.some(({ id }) => id === activeSessionId),
  );
  // The sections can't do this themselves: when the user archives the active session, the archive would scroll to it,
  // and the next click would hit another row.
  useLayoutEffect(() => {
    const row = list.current?.querySelector(`[data-row="${CSS.escape(activeSessionId ?? '')}"]`);
    row?.scrollIntoView({ block: 'nearest' });
  }, [activeSessionId, isListed]);
  const select = useCallback(
    (session: SessionMeta, sectionKey: string) => {
      void openSession(scope, session.id);
      onSessionActivated?.(session, sectionKey);
    },
    [scope, onSessionActivated],
  );
  const { archivedSessions, archiveIsGlobal, clearingArchive, deletingSession } = sidebarViewModel;
  const { setClearArchiveDialogOpen, setDeleteDialogSession } = sidebarViewModel;
  const archiveMenu = archivedSessions.length > 0 && (
    <ArchiveSectionMenu disabled={clearingArchive} onClearArchive={() => setClearArchiveDialogOpen(true)} />
  );
  return (
    <nav aria-label="Sessions" data-testid={SIDEBAR_TESTID} className="flex h-full flex-col overflow-clip bg-sidebar">
      {header}
      {/* Always reserve the scrollbar's width, so that the rows stay aligned with the header's buttons. */}
      <div ref={list} className="-mr-0.5 min-h-0 flex-1 overflow-y-auto pb-2 pl-2 [scrollbar-gutter:stable]">
        {navigationHeader}
        {sections.map((section) => (
          <Section
            {...rowsOptions}
            key={section.key}
            section={section}
            menu={section.menu ?? (section.key === ARCHIVE_SECTION.key && archiveMenu)}
            sessions={grouped[section.key] ?? EMPTY_SESSIONS}
            collapsed={isCollapsed(section.key)}
            onCollapsedChange={setSectionCollapsed}
            onSelect={select}
            onDelete={setDeleteDialogSession}
          />
        ))}
      </div>
      <ClearArchiveDialog
        open={sidebarViewModel.clearArchiveDialogOpen}
        sessions={archivedSessions}
        isGlobal={archiveIsGlobal}
        isBusy={clearingArchive}
        onConfirm={sidebarViewModel.confirmClearArchive}
        onClose={() => setClearArchiveDialogOpen(false)}
      />
      <DeleteSessionDialog
        session={sidebarViewModel.deleteDialogSession}
        isBusy={deletingSession}
        onConfirm={sidebarViewModel.confirmDeleteSession}
        onClose={() => setDeleteDialogSession(undefined)}
      />
    </nav>
  );
}

interface RowsProps extends RowsOptions {
  sessions: readonly SessionMeta[];
  onSelect(session: SessionMeta, sectionKey: string): void;
  onDelete(session: SessionMeta): void;
}

interface SectionProps extends RowsProps {
  section: SidebarSection;
  menu: ReactNode;
  collapsed: boolean;
  onCollapsedChange(key: string, collapsed: boolean): void;
}

function Section({ section, menu, collapsed, onCollapsedChange, ...rowsProps }: SectionProps) {
  const { key, label, icon } = section;
  const { activeSessionId } = rowsProps;
  const [sessions, hover] = useSteadyOrder(rowsProps.sessions);
  const seeMoreKey = `${useSessionScope()}:${key}`;
  const showsAll = useUiStore(({ sidebar }) => !!sidebar.seeMoreOpen[seeMoreKey]);
  const isGroup = isProjectGroupSectionKey(key);
  const [renamedId, setRenamedId] = useState<string>();
  const { visible, hiddenCount } = useMemo(
    () => windowProjectGroupSessions(sessions, activeSessionId, showsAll || !isGroup, renamedId),
    [sessions, activeSessionId, showsAll, isGroup, renamedId],
  );
  const showsRows = !collapsed && visible.length > 0;
  const heading = useRef<HTMLButtonElement>(null);
  useFocusAfterList(showsRows, heading);
  const toggle = () => {
    onCollapsedChange(key, !collapsed);
    // When the group is expanded again, it shows only its first rows.
    if (isGroup && !collapsed) useUiStore.getState().setSeeMoreOpen(seeMoreKey, false);
  };
  return (
    <section {...hover} aria-label={label} className="group/section mb-1">
      <div className="flex h-7.5 items-center rounded-md text-muted-foreground transition-colors hover:bg-hover">
        <button
          ref={heading}
          type="button"
          aria-expanded={!collapsed}
          aria-label={`${collapsed ? 'Expand' : 'Collapse'} ${label}`}
          title={label}
          onClick={toggle}
          className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-md px-1.5 text-left -outline-offset-2"
        >
          <ChevronRight className={cn('size-3.5 transition-transform', !collapsed && 'rotate-90')} />
          {icon}
          <span {...(isGroup && USER_CONTENT)} className="truncate font-medium">
            {label}
          </span>
        </button>
        {menu}
      </div>
      {showsRows && <Rows {...rowsProps} sessions={visible} label={label} sectionKey={key} onRenaming={setRenamedId} />}
      {!collapsed && isGroup && (showsAll ? sessions.length > PROJECT_GROUP_ROW_LIMIT : hiddenCount > 0) && (
        <button
          type="button"
          onClick={() => useUiStore.getState().toggleSeeMoreOpen(seeMoreKey)}
          className="flex h-7 w-full items-center rounded-md pl-7 text-xs text-muted-foreground transition-colors hover:bg-hover hover:text-foreground"
        >
          {showsAll ? 'Show less' : `See ${hiddenCount} more`}
        </button>
      )}
    </section>
  );
}

function Rows({
  sessions,
  activeSessionId,
  pinning,
  onSelect,
  onDelete,
  onRenaming,
  label,
  sectionKey,
}: RowsProps & { onRenaming(id?: string): void; label: string; sectionKey: string }) {
  const { stopIndex, listProps } = useRowFocus(
    useMemo(() => sessions.map(({ id }) => id), [sessions]),
    activeSessionId,
    { noAutoScroll: true },
  );
  const select = useCallback((session: SessionMeta) => onSelect(session, sectionKey), [onSelect, sectionKey]);
  return (
    <div {...listProps}>
      <LongList
        items={sessions}
        label={label}
        stopIndex={stopIndex}
        draw={(session, isStop) => (
          <SessionItem
            session={session}
            active={session.id === activeSessionId}
            isStop={isStop}
            pinning={pinning}
            onSelect={select}
            onDelete={onDelete}
            onRenaming={onRenaming}
          />
        )}
      />
    </div>
  );
}
