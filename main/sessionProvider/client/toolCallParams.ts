// Converts a tool call, or an update to one, from the agent's format to the application's.
import { type BackgroundWaitCommand, readSubagentSessionLink } from '@/shared/acp/content';
import { TOOL_CALL_STATUSES } from '@/shared/acp/protocol';
import { extractToolCallParts } from '@/shared/tools/toolContent';
import { ownToolName, toolNameOf } from '@/shared/tools/toolNames';
import { type ToolCall, toolCallFields, type ToolCallLocation } from '@/shared/types/toolCall';
import { isRecord } from '@/shared/utils/unknownValues';
import type { JsonRecord, ToolCallParams } from '../types';

export function toolCallParams(call: JsonRecord): ToolCallParams {
  return {
    name: toolNameOf(call),
    args: isRecord(call.rawInput) ? call.rawInput : {},
    ...sharedParams(call),
  };
}

/** An update contains only what has changed; absent fields stay absent. A new title alone doesn't change the name. */
export function toolCallUpdateParams(update: JsonRecord): ToolCallParams {
  const name = update.name === null ? 'other' : toolNameOf(update);
  return {
    ...(name !== 'other' && { name }),
    ...(isRecord(update.rawInput) && { args: update.rawInput }),
    ...sharedParams(update),
    ...(update.rawOutput !== undefined && { rawOutput: update.rawOutput }),
  };
}

/** The fields that an update may contain too. The application measures the duration itself. */
type ReportedField = Exclude<keyof ToolCall, 'name' | 'args' | 'durationMs'>;

function sharedParams(call: JsonRecord): ToolCallParams {
  const meta = isRecord(call._meta) ? call._meta : {};
  const { text, diffs } = extractToolCallParts(call.content);
  const fields: { [Field in ReportedField]: ToolCall[Field] | undefined } = {
    ownName: ownToolName(call.name),
    content: text,
    locations: Array.isArray(call.locations) ? (call.locations as ToolCallLocation[]) : undefined,
    diffs: diffs.length > 0 ? diffs : undefined,
    subagentSessionId: readSubagentSessionLink(call.content),
    generatedChars: typeof meta.generatedChars === 'number' ? meta.generatedChars : undefined,
    backgroundWaitCommands: readBackgroundWaitCommands(meta.bashControlWait),
    handoff: wasHandedOff(call.rawOutput) ? true : undefined,
  };
  const status = TOOL_CALL_STATUSES.find((known) => known === call.status);
  return { ...toolCallFields(fields), ...(status && { status }) };
}

function readBackgroundWaitCommands(wait: unknown): BackgroundWaitCommand[] | undefined {
  if (!isRecord(wait) || !Array.isArray(wait.commands)) return undefined;
  const commands = wait.commands
    .filter(isRecord)
    .flatMap(({ command, startedAt }) =>
      typeof command === 'string' ? [{ command, ...(typeof startedAt === 'string' && { startedAt }) }] : [],
    );
  return commands.length > 0 ? commands : undefined;
}

const wasHandedOff = (rawOutput: unknown): boolean =>
  isRecord(rawOutput) && isRecord(rawOutput.details) && rawOutput.details.handoff === true;
