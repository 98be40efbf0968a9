// The conversation of a subagent, which the user can read but not take part in.
import { useEffect, useMemo, useState } from 'react';
import {
  readCurrentModel,
  readCurrentPermissionMode,
  readModels,
  readPermissionModes,
} from '@/shared/acp/configOptions';
import { isPermissionMode } from '@/shared/types/session';
import type { TranscriptItem } from '@/shared/types/transcript';
import { ipc } from '@/ui/foundation/ipc';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { TimelineSessionProvider } from '@/ui/foundation/session/modeSession';
import { emptySession, isTurnLive } from '@/ui/foundation/session/sessionRecord';
import { projectTranscriptState } from '@/ui/foundation/session/subagentTimeline';
import type { SessionViewState } from '@/ui/foundation/session/types';
import { projectSubagentTimeline, type SubagentChild } from '@/ui/foundation/stores/subagentProjection';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { ReadOnlyAgentTimelineComposer, type ReadOnlyComposerProps } from '../composer/ReadOnlyAgentTimelineComposer';
import { AgentConversationLayout } from '../layout/AgentConversationLayout';
import { ComposerCards } from '../layout/ComposerCards';
import { MessageList } from '../MessageList';
import { TodosPanel } from '../TodosPanel';

const TRANSCRIPT_POLL_MS = 2000;

interface SubagentTabProps {
  subagentId: string;
  /** The subagent's stored transcript. */
  path?: string;
  /** Set for a subagent whose conversation is updated live. */
  parentSessionId?: string;
}

export const SubagentTab = ({ subagentId, path, parentSessionId }: SubagentTabProps) =>
  parentSessionId ? (
    <LiveSubagent parentSessionId={parentSessionId} subagentId={subagentId} />
  ) : (
    <RecordedSubagent path={path} />
  );

function LiveSubagent({ parentSessionId, subagentId }: { parentSessionId: string; subagentId: string }) {
  const child = useSubagentStore(({ parents }) => parents[parentSessionId]?.children[subagentId]);
  const session = useMemo(() => projectSubagentTimeline(child) ?? emptySession(subagentId), [child, subagentId]);
  return (
    <div
      data-disconnected={child?.connectionStatus === 'disconnected' || undefined}
      className="flex min-h-0 flex-1 flex-col"
    >
      <TranscriptBody session={session} {...composerValues(child?.configOptions)} />
    </div>
  );
}

function composerValues(options: SubagentChild['configOptions']): Omit<ReadOnlyComposerProps, 'session'> {
  const mode = readCurrentPermissionMode(options);
  return {
    model: readCurrentModel(options) ?? undefined,
    models: readModels(options),
    permissionMode: isPermissionMode(mode) ? mode : undefined,
    permissionModes: readPermissionModes(options),
  };
}

/**
 * Reads the transcript repeatedly, since the subagent may still be writing it. Returns undefined before the first read,
 * and null if it can't be read.
 */
function useTranscript(path: string | undefined): readonly TranscriptItem[] | null | undefined {
  const [read, setRead] = useState<{ path: string; items: readonly TranscriptItem[] | null }>();
  useEffect(() => {
    if (!path) return undefined;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let isOver = false;
    let shown: string | null = null;
    const readWhatIsNew = async () => {
      const version = await ipc.subagentTranscriptVersion(path).catch(() => null);
      // Don't re-render an unchanged transcript, because the user may have selected part of it.
      if (isOver || (version !== null && version === shown)) return;
      const items = version === null ? null : await ipc.readSubagentTranscript(path).catch(() => null);
      if (isOver) return;
      shown = items && version;
      setRead({ path, items });
    };
    const poll = async () => {
      await readWhatIsNew();
      if (!isOver) timer = setTimeout(() => void poll(), TRANSCRIPT_POLL_MS);
    };
    void poll();
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [path]);
  return read?.path === path ? read?.items : undefined;
}

function RecordedSubagent({ path }: { path: string | undefined }) {
  const items = useTranscript(path);
  const session = useMemo(() => items && projectTranscriptState(emptySession('subagent'), items), [items]);
  if (!path) return <PaneNotice>No transcript for this subagent.</PaneNotice>;
  if (items === undefined) return <PaneNotice isDelayed>Loading transcript…</PaneNotice>;
  if (!session) return <PaneNotice>Could not read this subagent's transcript.</PaneNotice>;
  if (session.timeline.length === 0) return <PaneNotice>This subagent has not produced any output yet.</PaneNotice>;
  return <TranscriptBody session={session} />;
}

function TranscriptBody(props: ReadOnlyComposerProps & { session: SessionViewState }) {
  const { session } = props;
  const [todosCollapsed, setTodosCollapsed] = useState(session.todosCollapsed);
  return (
    <TimelineSessionProvider session={session}>
      <AgentConversationLayout
        deps={[session]}
        resetKey={session.sessionId}
        smoothFollow={isTurnLive(session)}
        footer={
          <div className="flex min-h-0 flex-col pb-5">
            <ComposerCards>
              <TodosPanel collapsed={todosCollapsed} onCollapsedChange={setTodosCollapsed} />
            </ComposerCards>
            <ReadOnlyAgentTimelineComposer {...props} />
          </div>
        }
      >
        <MessageList />
      </AgentConversationLayout>
    </TimelineSessionProvider>
  );
}
