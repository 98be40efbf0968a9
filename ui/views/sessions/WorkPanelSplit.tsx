// A conversation with the session's work panel at its right, which the user widens, folds away and brings back.
import { lazy, Suspense, useCallback, useState, type ReactNode } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';

/** Most chats never open it. */
const WorkPanel = lazy(() =>
  import('@/ui/panels/WorkPanel').then(({ WorkPanel: component }) => ({ default: component })),
);

interface WorkPanelSplitProps {
  /** Absent until the session is in the lists: then there is no panel yet. */
  session: SessionMeta | undefined;
  /** Begins the names under which widths are kept. */
  storageKeyPrefix: string;
  defaultWidth: number;
  conversationMinWidth: number;
  /** The folded panel can be drawn out again by its divider. */
  keepsDivider?: boolean;
  /** The conversation. */
  children: ReactNode;
}

export function WorkPanelSplit({
  session,
  storageKeyPrefix,
  defaultWidth,
  conversationMinWidth,
  keepsDivider = false,
  children,
}: WorkPanelSplitProps) {
  const sessionId = session?.id ?? '';
  const isFolded = useWorkPanelStore((state) => state.isCollapsed(sessionId)) || !session;
  const setCollapsed = useWorkPanelStore((state) => state.setCollapsed);
  const onCollapsedChange = useCallback(
    (folded: boolean) => setCollapsed(sessionId, folded),
    [setCollapsed, sessionId],
  );
  // Once it has been open it stays, with all that was scrolled to in it.
  const [wasOpen, setWasOpen] = useState(!isFolded);
  if (!isFolded && !wasOpen) setWasOpen(true);

  return (
    <ResizableSplit
      className="min-h-0 flex-1"
      side="right"
      primary={
        session &&
        wasOpen && (
          <Suspense>
            <WorkPanel session={session} sessionId={sessionId} storageKeyPrefix={storageKeyPrefix} />
          </Suspense>
        )
      }
      secondary={children}
      primaryName="work panel"
      storageKey={`${storageKeyPrefix}.workWidth`}
      defaultWidth={defaultWidth}
      primaryMinWidth={320}
      secondaryMinWidth={conversationMinWidth}
      collapsed={isFolded}
      onCollapsedChange={onCollapsedChange}
      hideDividerWhenCollapsed={!keepsDivider}
    />
  );
}
