// Converts a tool call, or an update to one, from the agent's format to the application's.
import { type BackgroundWaitCommand, readSubagentSessionLink } from '@/shared/acp/content';
import { TOOL_CALL_STATUSES } from '@/shared/acp/protocol';
import { extractToolCallParts } from '@/shared/tools/toolContent';
import { toolNameOf } from '@/shared/tools/toolNames';
import type { ToolCallLocation } from '@/shared/types/toolCall';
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

function sharedParams(call: JsonRecord): ToolCallParams {
  const meta = isRecord(call._meta) ? call._meta : {};
  const { text, diffs } = extractToolCallParts(call.content);
  const subagentSessionId = readSubagentSessionLink(call.content);
  const status = TOOL_CALL_STATUSES.find((known) => known === call.status);
  const backgroundWaitCommands = readBackgroundWaitCommands(meta.bashControlWait);
  return {
    ...(Array.isArray(call.locations) && { locations: call.locations as ToolCallLocation[] }),
    ...(text !== undefined && { content: text }),
    ...(status && { status }),
    ...(diffs.length > 0 && { diffs }),
    ...(subagentSessionId && { subagentSessionId }),
    ...(typeof meta.generatedChars === 'number' && { generatedChars: meta.generatedChars }),
    ...(backgroundWaitCommands && { backgroundWaitCommands }),
    ...(wasHandedOff(call.rawOutput) && { handoff: true }),
  };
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
