// Schemas of what the agent sends about a session: updates, requests to the user, and the responses when a session is
// opened. Fields that aren't defined here are passed on unchecked, so code that reads them must validate them first.
import { z } from 'zod';
import { sessionUsageSchema } from '@/shared/types/session';
import { locationsSchema } from '@/shared/types/toolCall';
import {
  anyRecord,
  ifUsable,
  lookupKey,
  openRecord,
  optionalNumber,
  optionalText,
  usableItems,
} from '@/shared/utils/tolerant';
import { isRecord } from '@/shared/utils/unknownValues';
import { PERMISSION_OPTION_KINDS, SESSION_UPDATE, type SessionUpdateKind } from './protocol';
import type { SubagentNotification } from './subagents';

const id = z.string().min(1);
/** In an update, null clears the value. */
const clearableText = ifUsable(z.string().nullable());

const configOptions = usableItems(openRecord({ id }));

// ---- Updates

const textBlock = openRecord({ type: z.literal('text'), text: z.string() });
const linkBlock = openRecord({
  type: z.literal('resource_link'),
  uri: id,
  name: optionalText,
  title: optionalText,
  mimeType: optionalText,
  size: optionalNumber,
});
const chunk = openRecord({ messageId: optionalText, content: z.discriminatedUnion('type', [textBlock, linkBlock]) });

const toolCall = openRecord({
  toolCallId: id,
  name: clearableText,
  title: clearableText,
  kind: clearableText,
  status: ifUsable(lookupKey.nullable()),
  locations: ifUsable(locationsSchema.nullable()),
});

const UPDATE_SCHEMAS: Record<SessionUpdateKind, z.ZodType<Record<string, unknown>>> = {
  [SESSION_UPDATE.userMessageChunk]: chunk,
  [SESSION_UPDATE.agentMessageChunk]: chunk,
  [SESSION_UPDATE.agentThoughtChunk]: chunk,
  [SESSION_UPDATE.toolCall]: toolCall,
  [SESSION_UPDATE.toolCallUpdate]: toolCall,
  [SESSION_UPDATE.plan]: openRecord({ entries: usableItems(openRecord({ content: z.string(), status: lookupKey })) }),
  [SESSION_UPDATE.sessionInfo]: openRecord({ title: clearableText }),
  [SESSION_UPDATE.availableCommands]: openRecord({
    availableCommands: usableItems(openRecord({ name: id, description: z.string().catch('') })),
  }),
  [SESSION_UPDATE.configOption]: openRecord({ configOptions }),
  [SESSION_UPDATE.usage]: openRecord(sessionUsageSchema.shape),
  [SESSION_UPDATE.subagent]: openRecord({
    sessionId: lookupKey,
    title: optionalText,
    cwd: optionalText,
    state: ifUsable(openRecord({ state: optionalText, stopReason: optionalText })),
  }),
  [SESSION_UPDATE.sessionMessage]: openRecord({
    messageId: id,
    senderSessionId: optionalText,
    recipientSessionId: optionalText,
    content: ifUsable(usableItems(textBlock)),
  }),
};
const updateSchemas = new Map(Object.entries(UPDATE_SCHEMAS));

/**
 * Reads the parameters of `session/update`. Returns undefined if fields that this kind of update needs are missing.
 */
export function readSessionNotification(params: unknown): SubagentNotification | undefined {
  if (!isRecord(params) || typeof params.sessionId !== 'string' || !isRecord(params.update)) return undefined;
  const { sessionUpdate } = params.update;
  if (typeof sessionUpdate !== 'string') return undefined;
  const schema = updateSchemas.get(sessionUpdate);
  const update = schema ? schema.safeParse(params.update).data : params.update;
  return update && { ...params, sessionId: params.sessionId, update: { ...update, sessionUpdate } };
}

// ---- Requests to the user

/** A request without any option that the user could choose is invalid. */
export const permissionRequestSchema = z.object({
  sessionId: id,
  toolCall: openRecord({
    toolCallId: z.string().catch(''),
    title: clearableText,
    kind: clearableText,
    content: ifUsable(z.array(z.unknown())),
  }),
  options: usableItems(openRecord({ optionId: z.string(), name: id, kind: z.enum(PERMISSION_OPTION_KINDS) })).refine(
    (options) => options.length > 0,
  ),
});

export const formRequestSchema = z.object({
  sessionId: id,
  toolCallId: optionalText,
  message: z.string(),
  requestedSchema: anyRecord,
});

// ---- Responses

export const initializeAnswerSchema = openRecord({
  agentCapabilities: ifUsable(anyRecord),
  agentInfo: ifUsable(openRecord({ name: z.string(), title: optionalText, version: z.string().catch('') })),
  authMethods: ifUsable(usableItems(openRecord({ id, name: z.string().catch(''), description: clearableText }))),
}).catch(() => ({}));

/** Response of `session/load` and `session/set_config_option`. */
export const optionsAnswerSchema = openRecord({ configOptions: ifUsable(configOptions) }).catch(() => ({}));

export const newSessionAnswerSchema = openRecord({ sessionId: id, configOptions: ifUsable(configOptions) });

/** A missing stop reason must not prevent the turn from ending. */
export const promptAnswerSchema = openRecord({ stopReason: z.string() }).catch(() => ({ stopReason: 'end_turn' }));
