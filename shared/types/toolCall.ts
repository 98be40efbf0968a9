// A tool call, in the one form that events, the session's record and the page's rows share. A field that is added here and
// read from the agent's message (`main/sessionProvider/client/toolCallParams.ts`) reaches all of them.
import { z } from 'zod';
import type { BackgroundWaitCommand } from '@/shared/acp/content';
import {
  anyRecord,
  ifUsable,
  lookupKey,
  openRecord,
  optionalNumber,
  optionalText,
  usableItems,
} from '@/shared/utils/tolerant';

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

export const locationsSchema = usableItems(openRecord({ path: z.string(), line: ifUsable(z.number().nullable()) }));

/** How each field is read from a stored session. */
export const TOOL_CALL_SHAPE = {
  name: z.string().catch('other'),
  args: anyRecord.catch(() => ({})),
  content: optionalText,
  locations: ifUsable(locationsSchema),
  diffs: ifUsable(
    usableItems(openRecord({ path: z.string(), oldText: z.string().catch(''), newText: z.string().catch('') })),
  ),
  subagentSessionId: ifUsable(lookupKey),
  generatedChars: optionalNumber,
  backgroundWaitCommands: ifUsable(usableItems(openRecord({ command: z.string(), startedAt: optionalText }))),
  handoff: ifUsable(z.literal(true)),
  durationMs: optionalNumber,
} satisfies { [Field in keyof ToolCall]-?: z.ZodType<ToolCall[Field]> };

const FIELDS = Object.keys(TOOL_CALL_SHAPE) as (keyof ToolCall)[];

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
