// Turns a conversation, stored or rebuilt from a harness log, into the items that the page shows.
import { resolveToolName } from '@/shared/tools/toolNames';
import type {
  AssistantTranscriptItem,
  ChatEntry,
  ChatMessage,
  ChatToolCall,
  ToolChatMessage,
  ToolTranscriptItem,
  TranscriptExtra,
  TranscriptItem,
  UserChatMessage,
} from '@/shared/types/transcript';
import { imageReferenceWireText } from '@/shared/utils/imageReferences';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import type { BackgroundSettle } from './parseSessionLog';

/** A prompt and its twin in the log may lie so far apart. */
const PAIR_TIMESTAMP_TOLERANCE_MS = 10_000;

type Settles = ReadonlyMap<string, BackgroundSettle>;

const isExtra = (entry: ChatEntry): entry is TranscriptExtra => 'type' in entry;

export const isUserTextMessage = (entry: ChatEntry): entry is UserChatMessage =>
  entry.role === 'user' && typeof entry.content === 'string';

/** The fields of a message that have a value, for the item that takes them over. */
function present<T extends object, K extends keyof T>(source: T, ...keys: K[]): Pick<T, K> {
  return Object.fromEntries(keys.flatMap((key) => (source[key] === undefined ? [] : [[key, source[key]]]))) as Pick<
    T,
    K
  >;
}

/** Extra entries stay where they stand; replies in pieces are joined between them. */
export function toTranscriptItems(
  entries: readonly ChatEntry[],
  durations?: ReadonlyMap<string, number>,
  settles?: Settles,
): TranscriptItem[] {
  const calls = new Map<string, ChatToolCall>();
  for (const entry of entries) {
    if (entry.role === 'assistant') for (const call of entry.tool_calls ?? []) calls.set(call.id, call);
  }
  const callOrder = new Map([...calls.keys()].map((id, index) => [id, index]));
  const items: TranscriptItem[] = [];
  let replies = new Map<string, AssistantTranscriptItem>();
  for (const entry of entries) {
    if (isExtra(entry)) {
      items.push(entry);
      replies = new Map();
    } else if (entry.role === 'tool') {
      const item = toToolItem(entry, calls.get(entry.tool_call_id), durations, settles);
      if (item) insertInCallOrder(items, item, callOrder);
    } else if (entry.role === 'user') {
      items.push({
        type: 'user',
        content: typeof entry.content === 'string' ? entry.content : '',
        ...present(entry, 'attachments', 'messageId', 'timestamp'),
      });
    } else if (entry.role === 'assistant' && typeof entry.content === 'string') {
      const begun = entry.messageId === undefined ? undefined : replies.get(entry.messageId);
      if (begun) {
        begun.content += entry.content;
        continue;
      }
      const item: AssistantTranscriptItem = {
        type: 'assistant',
        content: entry.content,
        ...present(entry, 'requestedModelId', 'responseModelId', 'messageId', 'timestamp', 'feedback', 'stopReason'),
      };
      if (item.messageId !== undefined) replies.set(item.messageId, item);
      items.push(item);
    }
  }
  return items;
}

/** Calls that ran side by side show in the order in which they were made, as they did live, not as they ended. */
function insertInCallOrder(
  items: TranscriptItem[],
  item: ToolTranscriptItem,
  callOrder: ReadonlyMap<string, number>,
): void {
  const order = callOrder.get(item.id) ?? Infinity;
  let index = items.length;
  for (let before = items[index - 1]; before?.type === 'tool'; before = items[index - 1]) {
    if ((callOrder.get(before.id) ?? -1) <= order) break;
    index--;
  }
  items.splice(index, 0, item);
}

function toToolItem(
  message: ToolChatMessage,
  call: ChatToolCall | undefined,
  durations: ReadonlyMap<string, number> | undefined,
  settles: Settles | undefined,
): ToolTranscriptItem | undefined {
  const { tool_call_id: id, name, content } = message;
  if (!id || !name) return undefined;
  const durationMs = durations?.get(id) ?? call?.durationMs;
  const item: ToolTranscriptItem = {
    type: 'tool',
    id,
    name: resolveToolName(name),
    args: call?.args ?? {},
    result: typeof content === 'string' ? content : '',
    ...present(message, 'success', 'requestedModelId', 'responseModelId', 'diffs', 'timestamp'),
    ...(call?.locations && { locations: call.locations }),
    ...(durationMs !== undefined && { durationMs }),
  };
  const { isHandoff, settled } = resolveHandoffSettle(id, message.details, settles);
  if (!isHandoff) return item;
  item.handoff = true;
  if (settled?.isError) item.success = false;
  if (settles && !settled) item.backgroundRunning = true;
  return item;
}

/** Whether a call went on in the background, and how it ended there as far as the log knows. */
export function resolveHandoffSettle(
  toolCallId: string,
  details: unknown,
  settles: Settles | undefined,
): { isHandoff: boolean; settled?: BackgroundSettle } {
  const isHandoff =
    typeof details === 'object' && details !== null && (details as { handoff?: unknown }).handoff === true;
  return { isHandoff, settled: settles?.get(bareToolCallId(toolCallId)) };
}

/** The log keeps prompts as they were sent; the attachments that a person sees come back from the stored messages. */
export function mergeUserAttachments(entries: readonly ChatEntry[], stored: readonly ChatMessage[]): ChatEntry[] {
  const storedPrompts = stored.filter(isUserTextMessage);
  const samePositions = entries.filter(isUserTextMessage).length === storedPrompts.length;
  let cursor = 0;
  const twinOf = (prompt: UserChatMessage): UserChatMessage | undefined => {
    if (samePositions) {
      const twin = storedPrompts[cursor++];
      return twin && !timestampsDisagree(prompt, twin) ? twin : undefined;
    }
    if (prompt.attachments) return undefined;
    const index = storedPrompts.findIndex((twin, at) => at >= cursor && isSentForm(prompt.content, twin));
    if (index < 0) return undefined;
    cursor = index + 1;
    return storedPrompts[index];
  };
  return entries.map((entry) => {
    if (!isUserTextMessage(entry)) return entry;
    const twin = twinOf(entry);
    return twin ? withAttachments(entry, twin) : entry;
  });
}

/** A logged prompt as the user wrote it: its files are attachments again, and no longer part of its text. */
export function withAttachments(logged: UserChatMessage, stored: UserChatMessage): UserChatMessage {
  if (logged.attachments || !stored.attachments) return logged;
  const content = isSentForm(logged.content, stored) ? stored.content : logged.content;
  return { ...logged, content, attachments: structuredClone(stored.attachments) };
}

const timestampsDisagree = (a: UserChatMessage, b: UserChatMessage): boolean =>
  a.timestamp !== undefined &&
  b.timestamp !== undefined &&
  Math.abs(a.timestamp - b.timestamp) > PAIR_TIMESTAMP_TOLERANCE_MS;

/** Attached files follow the prompt's text, each on a line of its own. */
function isSentForm(logged: string, { content, attachments }: UserChatMessage): boolean {
  const sent = imageReferenceWireText(content);
  return logged === sent || (!!attachments?.length && logged.startsWith(`${sent}\n`));
}
