// Adds timeline rows for subagents that received more work after their first task. The agent may log only technical
// calls for that, so the rows are built from the messages that the session sent to its subagents.
import type { SubagentDirectedMessage } from '@/shared/acp/subagents';
import { readSubagentResumeInvocations } from '../stores/subagentProjection';
import type { RowMap } from './rowMap';
import type { TimelineItem, ToolCallState } from './types';

export interface SubagentResumeProjection {
  items: readonly TimelineItem[];
  toolCalls: readonly ToolCallState[];
  hiddenToolCallIds: ReadonlySet<string>;
  /** Maps the id of a stored row to the id of the projected row that replaces it. */
  resumeAnchors: ReadonlyMap<string, string>;
}

/** A shared object, so that readers that compare by identity don't see a change. */
export const EMPTY_RESUME_PROJECTION: SubagentResumeProjection = {
  items: [],
  toolCalls: [],
  hiddenToolCallIds: new Set(),
  resumeAnchors: new Map(),
};

const RESUME_TOOL = 'resume_subagent';
export const TECHNICAL_SUBAGENT_TOOL_NAMES: readonly string[] = [RESUME_TOOL, 'get_subagent_result'];

export function allocateProjectionToolCallId(preferredToolCallId: string, occupiedToolCallIds: Set<string>): string {
  let id = preferredToolCallId;
  for (let n = 1; occupiedToolCallIds.has(id); n++) id = `${preferredToolCallId}:${n}`;
  occupiedToolCallIds.add(id);
  return id;
}

export function projectSubagentResume(
  directedMessages: readonly SubagentDirectedMessage[] | undefined,
  stored: RowMap<ToolCallState>,
  timeline: readonly TimelineItem[],
): SubagentResumeProjection {
  const calls = [...stored.values()];
  const isNative = calls.some(({ subagentSessionId }) => subagentSessionId);
  const technical = isNative ? calls.filter(({ name }) => TECHNICAL_SUBAGENT_TOOL_NAMES.includes(name)) : [];
  const invocations = readSubagentResumeInvocations(directedMessages);
  if (invocations.length === 0 && technical.length === 0) return EMPTY_RESUME_PROJECTION;

  const occupied = new Set(stored.keys());
  const toolCalls = invocations.map(({ toolCallId, subagentSessionId }): ToolCallState => ({
    id: allocateProjectionToolCallId(toolCallId, occupied),
    name: 'subagent',
    args: {},
    content: '',
    status: 'done',
    subagentSessionId,
  }));
  return {
    items: toolCalls.map(({ id }) => ({ kind: 'tool', id })),
    toolCalls,
    hiddenToolCallIds: new Set(technical.map(({ id }) => id)),
    resumeAnchors: isNative ? anchors(toolCalls, calls, stored, timeline) : new Map(),
  };
}

/** With a single subagent and one stored call for each resumption, the order shows which call belongs to which. */
function anchors(
  projected: readonly ToolCallState[],
  calls: readonly ToolCallState[],
  stored: RowMap<ToolCallState>,
  timeline: readonly TimelineItem[],
): ReadonlyMap<string, string> {
  const children = new Set([...calls, ...projected].flatMap(({ subagentSessionId }) => subagentSessionId ?? []));
  const resumes = timeline.filter(({ kind, id }) => kind === 'tool' && stored.get(id)?.name === RESUME_TOOL);
  if (children.size !== 1 || resumes.length !== projected.length) return new Map();
  return new Map(resumes.map(({ id }, index) => [id, projected[index]!.id]));
}

export function mergeSubagentResumeTimeline(
  timeline: readonly TimelineItem[],
  { items, hiddenToolCallIds, resumeAnchors }: SubagentResumeProjection,
): readonly TimelineItem[] {
  if (items.length === 0 && hiddenToolCallIds.size === 0) return timeline;
  const kept = timeline.flatMap((row): TimelineItem[] => {
    const anchored = row.kind === 'tool' ? resumeAnchors.get(row.id) : undefined;
    if (anchored) return [{ kind: 'tool', id: anchored }];
    return row.kind === 'tool' && hiddenToolCallIds.has(row.id) ? [] : [row];
  });
  const placed = new Set(resumeAnchors.values());
  return [...kept, ...items.filter(({ id }) => !placed.has(id))];
}

/** Adapts an index into the stored timeline to the merged one, in which the hidden rows are missing. */
export function projectSubagentRowIndex(
  index: number | undefined,
  timeline: readonly TimelineItem[],
  { hiddenToolCallIds, resumeAnchors }: SubagentResumeProjection,
): number | undefined {
  if (index === undefined || hiddenToolCallIds.size === 0) return index;
  const isGone = ({ kind, id }: TimelineItem) => kind === 'tool' && hiddenToolCallIds.has(id) && !resumeAnchors.has(id);
  return index - timeline.slice(0, index).filter(isGone).length;
}
