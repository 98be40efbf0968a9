// A conversation with its session's work panel to the right. The user can resize and collapse the panel.
import { lazy, Suspense, useCallback, useState, type ReactNode } from 'react';
import type { SessionMeta } from '@/shared/types/session';
import { ResizableSplit } from '@/ui/foundation/kit/ResizableSplit';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';

/** Lazy-loaded, because most chats never open it. */
const WorkPanel = lazy(() =>
  import('@/ui/panels/WorkPanel').then(({ WorkPanel: component }) => ({ default: component })),
);

interface WorkPanelSplitProps {
  /** Undefined until the session is in the lists. Until then there is no panel. */
  session: SessionMeta | undefined;
  /** Prefix of the names under which the widths are stored. */
  storageKeyPrefix: string;
  defaultWidth: number;
  conversationMinWidth: number;
  /** Whether the divider stays while the panel is collapsed, so that the user can drag the panel open again. */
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
  // Once opened, the panel stays mounted, so that it keeps its scroll positions.
  const [wasOpen, setWasOpen] = useState(!isFolded);
  if (!isFolded && !wasOpen) setWasOpen(true);
  // The panel only slides if the user opens or closes it, not if another session's panel replaces it.
  const [last, setLast] = useState({ sessionId, isFolded, slides: false });
  if (last.sessionId !== sessionId || last.isFolded !== isFolded)
    setLast({ sessionId, isFolded, slides: last.sessionId === sessionId });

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
      paneTransition={last.slides}
    />
  );
}
