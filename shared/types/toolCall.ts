// A tool call, in the form that events, the session's record and the page's rows share. To add a field, add it here and
// read it from the agent's message in `main/sessionProvider/client/toolCallParams.ts`; all three then contain it.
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

/** A location that a tool call works on, as the agent reports it. */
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
  /** What the tool calls itself, if its `name` is "other". */
  ownName?: string;
  args: Record<string, unknown>;
  /** The tool's output, as text. */
  content?: string;
  locations?: ToolCallLocation[];
  diffs?: ToolDiff[];
  /** The session of the subagent that the call runs. */
  subagentSessionId?: string;
  /** Number of characters of the call's input that the agent has generated so far. */
  generatedChars?: number;
  /** The background commands that the call waits for. */
  backgroundWaitCommands?: BackgroundWaitCommand[];
  /** The tool continues its work in the background. */
  handoff?: true;
  durationMs?: number;
}

export const locationsSchema = usableItems(openRecord({ path: z.string(), line: ifUsable(z.number().nullable()) }));

/** Schemas for reading each field from a stored session. */
export const TOOL_CALL_SHAPE = {
  name: z.string().catch('other'),
  ownName: optionalText,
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

/** Picks the fields of a tool call from `source`. */
export const toolCallFields = <Source extends Partial<ToolCall>>(source: Source) =>
  Object.fromEntries(FIELDS.flatMap((field) => (source[field] === undefined ? [] : [[field, source[field]]]))) as Pick<
    Source,
    keyof Source & keyof ToolCall
  >;

/** Applies an update to a call. Undefined fields are ignored, but an empty string replaces the old value. */
export function mergeToolCall<Call extends Partial<ToolCall>>(call: Call, update: Partial<ToolCall>): Call {
  const changes: Partial<ToolCall> = toolCallFields(update);
  if (changes.name === 'other' && Object.keys(changes.args ?? {}).length === 0) {
    // If a later update omits the name and the arguments, keep those that the call already has.
    delete changes.name;
    delete changes.args;
  }
  return { ...call, ...changes };
}
