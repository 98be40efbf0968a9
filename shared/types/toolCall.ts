// A tool call, in the one form that events, the session's record and the page's rows share. A field that is added here and
// read from the agent's message (`main/sessionProvider/client/toolCallParams.ts`) reaches all of them.
import type { BackgroundWaitCommand } from '@/shared/acp/content';

/** A place that a tool call works on, as the harness names it. */
export interface ToolCallLocation {
  path: string;
  line?: number | null;
}

export interface ToolDiff {
  path: string;
  oldText: string;
  newText: string;
}

export interface ToolCall {
  name: string;
  args: Record<string, unknown>;
  /** What the tool has said, as text. */
  content?: string;
  locations?: ToolCallLocation[];
  diffs?: ToolDiff[];
  /** The session of the subagent that the call runs. */
  subagentSessionId?: string;
  /** Characters of its input that the agent has generated so far. */
  generatedChars?: number;
  /** The background commands that the call waits for. */
  backgroundWaitCommands?: BackgroundWaitCommand[];
  /** The tool handed its work to the background. */
  handoff?: true;
  durationMs?: number;
}

const FIELDS = Object.keys({
  name: true,
  args: true,
  content: true,
  locations: true,
  diffs: true,
  subagentSessionId: true,
  generatedChars: true,
  backgroundWaitCommands: true,
  handoff: true,
  durationMs: true,
} satisfies Record<keyof ToolCall, true>) as (keyof ToolCall)[];

/** What `source` tells of a call, without whatever else it carries. */
export const toolCallFields = <Source extends Partial<ToolCall>>(source: Source) =>
  Object.fromEntries(FIELDS.flatMap((field) => (source[field] === undefined ? [] : [[field, source[field]]]))) as Pick<
    Source,
    keyof Source & keyof ToolCall
  >;

/** The call with what an update tells. A field without a value changes nothing; an empty text does. */
export function mergeToolCall<Call extends Partial<ToolCall>>(call: Call, update: Partial<ToolCall>): Call {
  const told: Partial<ToolCall> = toolCallFields(update);
  if (told.name === 'other' && Object.keys(told.args ?? {}).length === 0) {
    // A call that is announced again need not be named again.
    delete told.name;
    delete told.args;
  }
  return { ...call, ...told };
}
