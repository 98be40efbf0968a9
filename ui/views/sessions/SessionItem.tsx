// A session's row in the sidebar: its status, title and actions.
import { Archive, ArchiveRestore, Pin, Trash2 } from 'lucide-react';
import { memo } from 'react';
import type { SessionPatch } from '@/bridge/operations';
import { isRemoteSession, type SessionMeta } from '@/shared/types/session';
import { ipc } from '@/ui/foundation/ipc';
import { cn } from '@/ui/foundation/kit/cn';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { rowStopProps } from '@/ui/foundation/kit/useRowFocus';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { useSessionDataStore } from '@/ui/foundation/stores/sessionDataStore';
import { hasCompactionActivity } from '@/ui/timeline/composer/routeComposerAction';
import { useInlineRename } from './inlineRename';
import { Dot, RecoveredDraftDot } from './marks';
import { logFailure, showFailure, showOutcome } from './requestFailures';
import { SessionRemoteBadge } from './RemoteBadge';
import { PinAction, RenameAction, RenamedRow } from './rowActions';
import { ACTIVE_ROW_CLASS, ROW_CLASS, ROW_TITLE_CLASS, RowActions, RowHoverAction } from './sidebarControls';

const update = ({ projectId, id }: SessionMeta, patch: SessionPatch) =>
  useSessionDataStore.getState().updateSession(projectId, id, patch);
const change = (session: SessionMeta, patch: SessionPatch): void =>
  showFailure('updateSession', update(session, patch));
const setArchived = (session: SessionMeta, archived: boolean): void =>
  showOutcome('updateSession', archived ? 'Archived' : 'Unarchived', update(session, { archived }));

/** Also renames the conversation in the agent, if the agent supports it. */
function rename(session: SessionMeta, title: string): void {
  logFailure('renameSession', ipc.renameSession(session.id, title));
  change(session, { title });
}

const capitalised = (status: string): string =>
  status.replaceAll('-', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase());

export function statusLabel({ archived, needsInput, status }: SessionMeta): string {
  if (archived) return 'Archived';
  return needsInput ? 'Needs you' : capitalised(status);
}

function statusDot({ archived, needsInput, status }: SessionMeta) {
  if (archived) return 'quiet';
  if (needsInput) return 'attention';
  return status === 'in-progress' || status === 'review' ? 'current' : 'quiet';
}

function SessionStatusIndicator({ session }: { session: SessionMeta }) {
  const { id, status, archived } = session;
  const isBusy = useSessionStore(({ sessions, streamingSessionIds }) => {
    const live = sessions[id];
    // After a reload, only the list knows that a turn is still running, until the session is opened.
    if (streamingSessionIds.includes(id)) return true;
    return live !== undefined && (live.streamPhase !== 'idle' || hasCompactionActivity(live));
  });
  const label = statusLabel(session);
  return (
    <span className="relative grid size-3 shrink-0 place-items-center">
      {isBusy && !archived && status === 'in-progress' ? (
        <span role="img" aria-label={label} title={label} className="text-accent">
          <Spinner size="sm" />
        </span>
      ) : (
        <Dot kind={statusDot(session)} title={label} />
      )}
      <RecoveredDraftDot sessionId={id} className="absolute -top-0.5 -right-0.5" />
    </span>
  );
}

interface SessionItemProps {
  session: SessionMeta;
  active: boolean;
  /** The row is the one that Tab focuses in the list. */
  isStop: boolean;
  pinning?: boolean;
  onSelect(session: SessionMeta): void;
  onDelete(session: SessionMeta): void;
  /** See `RenamedRow`. */
  onRenaming(id?: string): void;
}

export const SessionItem = memo(function SessionItem(props: SessionItemProps) {
  const { session, active, isStop, pinning, onSelect, onDelete, onRenaming } = props;
  const { id, title, pinned, archived } = session;
  const { titleRef, ...renaming } = useInlineRename(title, (next) => rename(session, next));

  if (renaming.renaming)
    return <RenamedRow id={id} renaming={renaming} ariaLabel="Rename session" onRenaming={onRenaming} />;
  const name = title || 'session';
  const tabIndex = isStop ? 0 : -1;
  return (
    <div className={cn(ROW_CLASS, active && ACTIVE_ROW_CLASS)} data-row={id}>
      <button
        ref={titleRef}
        type="button"
        aria-current={active || undefined}
        title={title}
        {...rowStopProps(isStop)}
        // Choosing a session can move the rows, so the rest of a double click could hit another one.
        onClick={({ detail }) => detail <= 1 && onSelect(session)}
        className={cn(ROW_TITLE_CLASS, 'flex items-center gap-2')}
      >
        <SessionStatusIndicator session={session} />
        {isRemoteSession(session) && <span aria-hidden className="size-3.5 shrink-0" />}
        {pinned && <Pin aria-label="Pinned" className="size-3.5" />}
        <span className="min-w-0 flex-1 truncate">{title || 'Untitled session'}</span>
      </button>
      {/* The badge is placed over the gap that the button leaves for it. */}
      <SessionRemoteBadge
        session={session}
        isStop={isStop}
        onClick={() => onSelect(session)}
        className="absolute left-7"
      />
      <RowActions>
        {archived ? (
          <>
            <RowHoverAction
              icon={<ArchiveRestore />}
              title="Unarchive"
              label={`Unarchive ${name}`}
              tabIndex={tabIndex}
              onClick={() => setArchived(session, false)}
            />
            <RowHoverAction
              icon={<Trash2 />}
              title="Delete"
              label={`Delete ${name}`}
              tabIndex={tabIndex}
              isDestructive
              onClick={() => onDelete(session)}
            />
          </>
        ) : (
          <>
            {pinning && (
              <PinAction
                pinned={pinned}
                name={name}
                tabIndex={tabIndex}
                onClick={() => change(session, { pinned: !pinned })}
              />
            )}
            <RenameAction name={name} tabIndex={tabIndex} onClick={renaming.begin} />
            <RowHoverAction
              icon={<Archive />}
              title="Archive"
              label={`Archive ${name}`}
              tabIndex={tabIndex}
              onClick={() => setArchived(session, true)}
            />
          </>
        )}
      </RowActions>
    </div>
  );
});
