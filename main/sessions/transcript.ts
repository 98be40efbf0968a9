// Turns a conversation, stored or rebuilt from a harness log, into the items that the page shows.
import { resolveToolName } from '@/shared/tools/toolNames';
import type {
  AssistantTranscriptItem,
  ChatEntry,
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
  /** The latest call of each id so far: an agent may use an id again. */
  const calls = new Map<string, { call: ChatToolCall; order: number }>();
  let callCount = 0;
  const shownIds = new Set<string>();
  const callOrder = new Map<TranscriptItem, number>();
  const items: TranscriptItem[] = [];
  let replies = new Map<string, AssistantTranscriptItem>();
  for (const entry of entries) {
    if (entry.role === 'assistant') {
      for (const call of entry.tool_calls ?? []) calls.set(call.id, { call, order: callCount++ });
    }
    if (isExtra(entry)) {
      items.push(entry);
      replies = new Map();
    } else if (entry.role === 'tool') {
      const made = calls.get(entry.tool_call_id);
      const item = toToolItem(entry, made?.call, durations, settles);
      if (!item) continue;
      // The page knows a card by its id.
      if (shownIds.has(item.id)) item.id = `loaded-${items.length}-${bareToolCallId(item.id)}`;
      shownIds.add(item.id);
      if (made) callOrder.set(item, made.order);
      insertInCallOrder(items, item, callOrder);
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
  callOrder: ReadonlyMap<TranscriptItem, number>,
): void {
  const order = callOrder.get(item) ?? Infinity;
  let index = items.length;
  for (let before = items[index - 1]; before?.type === 'tool'; before = items[index - 1]) {
    if ((callOrder.get(before) ?? -1) <= order) break;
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
    ...call,
    type: 'tool',
    id,
    name: resolveToolName(name),
    args: call?.args ?? {},
    result: typeof content === 'string' ? content : '',
    ...present(message, 'success', 'requestedModelId', 'responseModelId', 'diffs', 'timestamp'),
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

/** A logged prompt as the user wrote it: its files are attachments again, and no longer part of its text. */
export function withAttachments(logged: UserChatMessage, stored: UserChatMessage): UserChatMessage {
  if (logged.attachments || !stored.attachments) return logged;
  const content = isSentForm(logged.content, stored) ? stored.content : logged.content;
  return { ...logged, content, attachments: structuredClone(stored.attachments) };
}

/** Attached files follow the prompt's text, each on a line of its own. */
export function isSentForm(logged: string, { content, attachments }: UserChatMessage): boolean {
  const sent = imageReferenceWireText(content);
  return logged === sent || (!!attachments?.length && logged.startsWith(`${sent}\n`));
}
