// The row for a subagent in a conversation. A click opens the subagent's own conversation in a tab.
import { ArrowRight, Bot } from 'lucide-react';
import { useCallback } from 'react';
import { useStore } from 'zustand';
import type { SubagentRecord } from '@/shared/types/transcript';
import { extractStringArg } from '@/ui/components/markdown/fileReferences';
import { useHasLocalFiles } from '@/ui/components/workspace/openFile';
import { cn } from '@/ui/foundation/kit/cn';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { useAgentTabStore } from '@/ui/foundation/panel/agentTabStore';
import { useSessionRow, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { isTurnLive } from '@/ui/foundation/session/sessionRecord';
import { subagentTimelineId } from '@/ui/foundation/session/timelineRows';
import type { ToolCallState } from '@/ui/foundation/session/types';
import { isSubagentWorking, hasWholeConversation } from '@/ui/foundation/stores/subagentProjection';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { useActiveSession } from '../activeSession';
import { nativeStatus, statusDetail, type NativeStatus } from './subagentStatus';

/** A subagent that the agent's process knows. Its conversation is updated live. */
interface NativeSubagent {
  subagentSessionId: string;
  type?: string;
  title?: string;
  description?: string;
  status: NativeStatus;
  durationMs?: number;
}

/** A `SubagentRecord` is a subagent that is only known from the parent's log. */
type Subagent = NativeSubagent | SubagentRecord;

const isNative = (subagent: Subagent): subagent is NativeSubagent => 'subagentSessionId' in subagent;

/** The tab opens beside those of the session on screen, even if the row is in a subagent's own conversation. */
function useOpenSubagent(): (subagent: Subagent) => void {
  const store = useSessionStoreRef();
  return useCallback(
    (subagent) => {
      const parentId = store.getState().activeSessionId;
      if (!parentId) return;
      const { openSubagentTab } = useAgentTabStore.getState();
      const description = subagent.description?.trim();
      if (isNative(subagent)) {
        const title = description || subagent.title?.trim() || '';
        openSubagentTab(parentId, { id: subagent.subagentSessionId, title, parentSessionId: parentId });
      } else {
        const { id, type, sessionFile } = subagent;
        openSubagentTab(parentId, { id, title: description || type, ...(sessionFile && { sessionFile }) });
      }
    },
    [store],
  );
}

function SubagentRow({ subagent }: { subagent: Subagent }) {
  const open = useOpenSubagent();
  const { status, durationMs } = subagent;
  const description = subagent.description?.trim();
  const type = subagent.type?.trim();
  const title = description || (isNative(subagent) && subagent.title?.trim());
  const heading = `Subagent${type ? ` (${type})` : ''}${title ? `: ${title}` : ''}`;
  return (
    <button
      type="button"
      title={description || heading}
      onClick={() => open(subagent)}
      className="group flex max-w-full items-start gap-2 rounded-sm text-left text-sm"
    >
      <span className="grid h-5 place-items-center">
        <Bot aria-hidden className="text-muted-foreground" />
      </span>
      <span className="min-w-0">
        <span className="block truncate underline-offset-3 group-hover:underline">{heading}</span>
        <span
          className={cn(
            'flex items-center gap-1.5 text-xs',
            status === 'failed' ? 'text-destructive' : 'text-muted-foreground',
          )}
        >
          {statusDetail(status, durationMs)}
          {status === 'running' && <Spinner size="sm" />}
        </span>
      </span>
      <span className="grid h-5 place-items-center">
        <ArrowRight
          aria-hidden
          className="size-3.5 text-muted-foreground transition-transform group-hover:translate-x-0.5"
        />
      </span>
    </button>
  );
}

export function RecordedSubagentRow({ id }: { id: string }) {
  const subagent = useSessionRow('subagents', id);
  return subagent && <SubagentRow subagent={subagent} />;
}

interface InvocationRowProps {
  toolCallId: string;
  /** Used if the session doesn't contain the call. */
  toolCall?: ToolCallState;
}

/**
 * A tool call that runs or has run a subagent. Once the subagent has ended, the row uses the log's record, which has
 * the transcript. That of a remote subagent is out of reach, so its row keeps the conversation that the agent has sent.
 * The agent sends it again whenever it loads the session.
 */
export function NativeSubagentRow({ toolCallId, toolCall }: InvocationRowProps) {
  const call = useSessionRow('toolCalls', toolCallId) ?? toolCall;
  const id = call?.subagentSessionId ?? '';
  const record = useSessionRow('subagents', subagentTimelineId(id));
  const parentId = useStore(useSessionStoreRef(), (state) => state.activeSessionId ?? '');
  const association = useSubagentStore(({ parents }) => parents[parentId]?.children[id]?.association);
  const isWorking = useSubagentStore(({ parents }) => isSubagentWorking(parents[parentId]?.children[id]));
  const isWhole = useSubagentStore(({ parents }) => hasWholeConversation(parents[parentId]?.children[id]));
  const isParentLive = useActiveSession((session) => session !== undefined && isTurnLive(session));
  const hasLocalFiles = useHasLocalFiles();
  if (!call || !id) return null;

  // The subagent may continue after the call that started it has ended.
  const status = isWorking ? 'running' : nativeStatus(call.status);
  const isOver = record && record.status !== 'running';
  if (record && (!isWhole || (hasLocalFiles && isOver && !isWorking))) {
    // The record may still say "running": if the agent was killed, the end was never recorded, and if the subagent has
    // only just ended, the page's copy of the record is outdated.
    const isRecordTrue = !isWorking && (isOver || (isParentLive && !association));
    return <SubagentRow subagent={{ ...record, status: isRecordTrue ? record.status : status }} />;
  }
  return (
    <SubagentRow
      subagent={{
        subagentSessionId: id,
        type: extractStringArg(call.args, ['subagent_type']),
        title: extractStringArg(call.args, ['title']) ?? association?.title,
        description: extractStringArg(call.args, ['description']),
        status,
        durationMs: call.durationMs,
      }}
    />
  );
}
