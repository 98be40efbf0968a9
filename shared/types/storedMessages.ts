// Schemas that read the messages in a session's file. Anything dropped here is lost with the next write, so they only
// drop what no reader could use.
import { z } from 'zod';
import { AUTO_MODEL_REF } from '@/shared/constants/models';
import { asEpochMs } from '@/shared/utils/timestamps';
import { anyRecord, ifUsable, openRecord, optionalText, usableItems } from '@/shared/utils/tolerant';
import { DEFAULT_PERMISSION_MODE, permissionModeSchema, storedAttachmentSchema } from './session';
import { TOOL_CALL_SHAPE } from './toolCall';
import { LOGGED_STOP_REASONS, type ChatMessage, type ReplyDetails } from './transcript';

// Drops the type. A message with one would be mistaken for a `TranscriptExtra`, which only the agent's logs contain.
const type = ifUsable(z.never());
const common = {
  messageId: optionalText,
  requestedModelId: optionalText,
  responseModelId: optionalText,
  timestamp: ifUsable(z.number().transform(asEpochMs)),
};

const replyShape = {
  ...common,
  stopReason: ifUsable(z.enum(LOGGED_STOP_REASONS)),
  feedback: ifUsable(openRecord({ sentiment: z.enum(['positive', 'negative']), reason: optionalText })),
} satisfies { [Field in keyof ReplyDetails]-?: z.ZodType<ReplyDetails[Field]> };

export const REPLY_DETAILS = Object.keys(replyShape) as (keyof ReplyDetails)[];

const { path, ...attachmentDetails } = storedAttachmentSchema.shape;
const attachment = openRecord({
  path,
  ...Object.fromEntries(Object.entries(attachmentDetails).map(([key, schema]) => [key, ifUsable(schema)])),
});

const { content: _content, diffs, ...callShape } = TOOL_CALL_SHAPE;
const toolCall = openRecord({ id: z.string(), ...callShape });

const message = z.discriminatedUnion('role', [
  openRecord({
    role: z.literal('user'),
    content: z.string().catch(''),
    attachments: ifUsable(usableItems(attachment)),
    type,
    ...common,
  }),
  openRecord({
    role: z.literal('assistant'),
    content: z.string().nullable().catch(null),
    tool_calls: ifUsable(usableItems(toolCall)),
    type,
    ...replyShape,
  }),
  openRecord({
    role: z.literal('tool'),
    content: z.string().catch(''),
    tool_call_id: z.string().catch(''),
    name: z.string().catch(''),
    success: ifUsable(z.boolean()),
    details: ifUsable(anyRecord),
    diffs,
    type,
    ...common,
  }),
]);

/** Messages with an unknown role are not shown, but kept, because another version may know the role. */
const foreignMessage = openRecord({ role: z.string(), type });

export const storedMessagesSchema = usableItems(message.or(foreignMessage)).catch(() => []);

export const readStoredMessages = (value: unknown): ChatMessage[] => storedMessagesSchema.parse(value) as ChatMessage[];

/** The text of a queued prompt is kept even if its settings are invalid. */
const queuedMessage = openRecord({
  id: z.string().catch(() => crypto.randomUUID()),
  prompt: z.string(),
  attachments: usableItems(attachment).catch(() => []),
  modelId: z.string().catch(AUTO_MODEL_REF),
  permissionMode: permissionModeSchema.catch(DEFAULT_PERMISSION_MODE),
  queuedAt: z.number().catch(0),
});

export const storedQueueSchema = usableItems(queuedMessage);
