// The sidebar of a mode whose sessions stand in sections that fold.
import { ChevronRight } from 'lucide-react';
import { useCallback, useMemo, type ReactElement, type ReactNode } from 'react';
import type { SessionMetaView } from '@/bridge/events';
import { isProjectGroupSectionKey } from '@/shared/utils/projects';
import { cn } from '@/ui/foundation/kit/cn';
import { useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useSessionScope } from '@/ui/foundation/session/modeSession';
import { EMPTY_SESSIONS } from '@/ui/foundation/stores/sessionLists';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { LongList } from './LongList';
import { SessionItem } from './SessionItem';
import { NewEntityButton, SidebarCollapseButton } from './sidebarControls';
import { useSidebarCollapsedSections } from './useSidebarCollapsedSections';

export interface SidebarSection {
  key: string;
  label: string;
  icon?: ReactElement;
  /** Stands at the right end of the header. */
  menu?: ReactNode;
}

/** For a section's menu: it shows while the section is pointed at, or the keyboard is at the menu. */
export const WITH_SECTION =
  'opacity-0 group-hover/section:opacity-100 focus-visible:opacity-100 [@media(hover:none)]:opacity-100';

/** The rows that a long project group shows before the rest is asked for. */
const PROJECT_GROUP_ROW_LIMIT = 5;

/** The active session shows in any case: first, when it would be among the hidden ones. */
export function windowProjectGroupSessions(
  sessions: readonly SessionMetaView[],
  activeSessionId: string | undefined,
  open: boolean,
  limit = PROJECT_GROUP_ROW_LIMIT,
): { visible: readonly SessionMetaView[]; hiddenCount: number } {
  if (open || sessions.length <= limit) return { visible: sessions, hiddenCount: 0 };
  const active = sessions.findIndex(({ id }) => id === activeSessionId);
  const visible = active >= limit ? [sessions[active]!, ...sessions.slice(0, limit - 1)] : sessions.slice(0, limit);
  return { visible, hiddenCount: sessions.length - limit };
}

interface SessionHeaderProps {
  label: string;
  isComposing: boolean;
  onStartComposing(): void;
}

export const SessionHeader = ({ label, isComposing, onStartComposing }: SessionHeaderProps) => (
  <div className="flex shrink-0 items-center p-2">
    <NewEntityButton label={label} onClick={onStartComposing} active={isComposing} />
    <SidebarCollapseButton />
  </div>
);

interface SessionSidebarProps {
  sections: readonly SidebarSection[];
  /** By section key, in the order in which they show. */
  grouped: Readonly<Record<string, readonly SessionMetaView[]>>;
  /** Stays while the list scrolls. */
  header: ReactNode;
  navigationHeader?: ReactNode;
  /** None while a new session is composed. */
  activeSessionId: string | undefined;
  onSelect(session: SessionMetaView, sectionKey: string): void;
}

export function SessionSidebar({
  sections,
  grouped,
  header,
  navigationHeader,
  activeSessionId,
  onSelect,
}: SessionSidebarProps) {
  const { isCollapsed, setSectionCollapsed } = useSidebarCollapsedSections(useSessionScope());
  return (
    <nav aria-label="Sessions" className="flex h-full flex-col bg-sidebar">
      {header}
      <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
        {navigationHeader}
        {sections.map((section) => (
          <Section
            key={section.key}
            section={section}
            sessions={grouped[section.key] ?? EMPTY_SESSIONS}
            collapsed={isCollapsed(section.key)}
            onCollapsedChange={setSectionCollapsed}
            activeSessionId={activeSessionId}
            onSelect={onSelect}
          />
        ))}
      </div>
    </nav>
  );
}

interface SectionProps extends Pick<SessionSidebarProps, 'activeSessionId' | 'onSelect'> {
  section: SidebarSection;
  sessions: readonly SessionMetaView[];
  collapsed: boolean;
  onCollapsedChange(key: string, collapsed: boolean): void;
}

function Section({ section, sessions, collapsed, onCollapsedChange, activeSessionId, onSelect }: SectionProps) {
  const { key, label, icon, menu } = section;
  const seeMoreKey = `${useSessionScope()}:${key}`;
  const showsAll = useUiStore(({ sidebar }) => !!sidebar.seeMoreOpen[seeMoreKey]);
  const isGroup = isProjectGroupSectionKey(key);
  const { visible, hiddenCount } = useMemo(
    () => windowProjectGroupSessions(sessions, activeSessionId, showsAll || !isGroup),
    [sessions, activeSessionId, showsAll, isGroup],
  );
  const toggle = () => {
    onCollapsedChange(key, !collapsed);
    // It opens again with its first rows.
    if (isGroup && !collapsed) useUiStore.getState().setSeeMoreOpen(seeMoreKey, false);
  };
  return (
    <section aria-label={label} className="group/section mb-1">
      <div className="flex h-7.5 items-center rounded-md text-muted-foreground transition-colors hover:bg-hover">
        <button
          type="button"
          aria-expanded={!collapsed}
          aria-label={`${collapsed ? 'Expand' : 'Collapse'} ${label}`}
          title={label}
          onClick={toggle}
          className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md px-1.5 text-left -outline-offset-2"
        >
          <ChevronRight className={cn('size-3.5 transition-transform', !collapsed && 'rotate-90')} />
          {icon}
          <span className="truncate font-medium">{label}</span>
        </button>
        {menu}
      </div>
      {!collapsed && visible.length > 0 && (
        <Rows label={label} sessions={visible} activeSessionId={activeSessionId} sectionKey={key} onSelect={onSelect} />
      )}
      {!collapsed && isGroup && sessions.length > PROJECT_GROUP_ROW_LIMIT && (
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

interface RowsProps extends Pick<SessionSidebarProps, 'activeSessionId' | 'onSelect'> {
  label: string;
  sessions: readonly SessionMetaView[];
  sectionKey: string;
}

function Rows({ label, sessions, activeSessionId, sectionKey, onSelect }: RowsProps) {
  const { stopIndex, listProps } = useRowFocus(
    useMemo(() => sessions.map(({ id }) => id), [sessions]),
    activeSessionId,
  );
  const select = useCallback((session: SessionMetaView) => onSelect(session, sectionKey), [onSelect, sectionKey]);
  return (
    <div {...listProps}>
      <LongList
        items={sessions}
        label={label}
        stopIndex={stopIndex}
        draw={(session, isStop) => (
          <SessionItem session={session} active={session.id === activeSessionId} isStop={isStop} onSelect={select} />
        )}
      />
    </div>
  );
}
