// The active session's timeline, including the rows of resumed subagents.
import { useMemo } from 'react';
import { readSubagentResumeInvocations } from '../stores/subagentProjection';
import { useSubagentStore } from '../stores/subagentStore';
import { useSessionStore } from './modeSession';
import { RowMap } from './rowMap';
import {
  mergeSubagentResumeTimeline,
  projectSubagentResume,
  projectSubagentRowIndex,
  TECHNICAL_SUBAGENT_TOOL_NAMES,
} from './subagentResume';
import type { SessionViewState, TimelineItem, ToolCallState } from './types';

export interface SubagentResumeTimeline {
  timeline: readonly TimelineItem[] | undefined;
  /**
   * Contains only the tool calls that concern subagents, so that the conversation doesn't render again when others
   * change.
   */
  toolCalls: RowMap<ToolCallState>;
  wakeStartIndex: number | undefined;
  /** Index of the running turn's first row. */
  liveFrom: number | undefined;
  hasResumeInvocations: boolean;
  hasSuppressedToolCalls: boolean;
}

const isAboutSubagent = ({ name, subagentSessionId }: ToolCallState): boolean =>
  !!subagentSessionId || TECHNICAL_SUBAGENT_TOOL_NAMES.includes(name);

/** Returns the same rows until one of them changes. Searches all calls, but only after one has changed. */
function subagentCallsSelector(): (session: SessionViewState | undefined) => RowMap<ToolCallState> {
  let from: RowMap<ToolCallState> | undefined;
  let selected = RowMap.of<ToolCallState>();
  return (session) => {
    if (session?.toolCalls === from) return selected;
    from = session?.toolCalls;
    const calls = RowMap.of([...(from?.entries() ?? [])].filter(([, call]) => isAboutSubagent(call)));
    if (calls.changedIds(selected).length > 0) selected = calls;
    return selected;
  };
}

/** `turnStart` is the index of the running turn's first row in the session's own timeline. */
export function useSubagentResumeTimeline(
  sessionId: string | undefined,
  turnStart: number | undefined,
): SubagentResumeTimeline {
  const selectCalls = useMemo(() => subagentCallsSelector(), []);
  const timeline = useSessionStore(({ sessions }) => sessions[sessionId ?? '']?.timeline);
  const wakeStart = useSessionStore(({ sessions }) => sessions[sessionId ?? '']?.backgroundWakeStartIndex);
  const calls = useSessionStore(({ sessions }) => selectCalls(sessions[sessionId ?? '']));
  const directedMessages = useSubagentStore(({ parents }) => parents[sessionId ?? '']?.directedMessages);

  return useMemo(() => {
    const stored = timeline ?? [];
    const projection = projectSubagentResume(directedMessages, calls, stored);
    return {
      timeline: timeline && mergeSubagentResumeTimeline(timeline, projection),
      toolCalls: projection.toolCalls.reduce((all, call) => all.with(call.id, call), calls),
      wakeStartIndex: projectSubagentRowIndex(wakeStart, stored, projection),
      liveFrom: projectSubagentRowIndex(turnStart, stored, projection),
      hasResumeInvocations: projection.items.length > 0,
      hasSuppressedToolCalls: projection.hiddenToolCallIds.size > 0,
    };
  }, [timeline, calls, directedMessages, wakeStart, turnStart]);
}

/** Whether the session gave a subagent more work. Components render again only when the answer changes. */
export const useHasSubagentResumeInvocations = (sessionId: string | undefined): boolean =>
  useSubagentStore(
    ({ parents }) => readSubagentResumeInvocations(parents[sessionId ?? '']?.directedMessages).length > 0,
  );
