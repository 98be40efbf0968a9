// Turns a conversation, stored or rebuilt from an agent's log, into the items that the page shows.
import { withoutThoughtHeading } from '@/shared/tools/toolContent';
import { isModelChoice, ownToolName, resolveToolName } from '@/shared/tools/toolNames';
import { REPLY_DETAILS } from '@/shared/types/storedMessages';
import type {
  AssistantTranscriptItem,
  ChatEntry,
  ChatToolCall,
  ToolChatMessage,
  ToolTranscriptItem,
  TranscriptExtra,
  TranscriptItem,
  UserTranscriptItem,
} from '@/shared/types/transcript';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import { isHandoff } from './logRecords';
import type { BackgroundSettle, ParsedSession } from './parseSessionLog';

type Settles = ReadonlyMap<string, BackgroundSettle>;

const isExtra = (entry: ChatEntry): entry is TranscriptExtra => 'type' in entry;

/** Copies the fields that have a value. Spreading takes ten times as long, noticeable in long conversations. */
function take<Item, Field extends keyof Item>(item: Item, message: Pick<Item, Field>, ...fields: Field[]): Item {
  for (const field of fields) if (message[field] !== undefined) item[field] = message[field];
  return item;
}

/**
 * Entries that aren't messages, such as artifacts, keep their positions. The parts of a reply are joined, unless such
 * an entry is between them. The page finds tool calls by id, so each call gets an id that isn't in `shownIds` yet, and
 * the id is added there.
 */
export function toTranscriptItems(
  entries: readonly ChatEntry[],
  durations?: ReadonlyMap<string, number>,
  settles?: Settles,
  shownIds = new Set<string>(),
): TranscriptItem[] {
  /** The latest call with each id so far, because an agent may reuse an id. */
  const calls = new Map<string, { call: ChatToolCall; order: number }>();
  let callCount = 0;
  let freeNumber = 0;
  /** For each call and each prompt, the number of calls that were made before it. */
  const callOrder = new Map<TranscriptItem, number>();
  /** The running background calls, by the agent's id. If an id was used again, it refers to the latest call. */
  const inBackground = new Map<string, ToolTranscriptItem>();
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
      if (item.backgroundRunning) {
        const agentId = bareToolCallId(item.id);
        delete inBackground.get(agentId)?.backgroundRunning;
        inBackground.set(agentId, item);
      }
      freeNumber = Math.max(freeNumber, items.length);
      while (shownIds.has(item.id)) item.id = `loaded-${freeNumber++}-${bareToolCallId(item.id)}`;
      shownIds.add(item.id);
      if (made) callOrder.set(item, made.order);
      insertInCallOrder(items, item, callOrder);
    } else if (entry.role === 'user') {
      const item: UserTranscriptItem = {
        type: 'user',
        content: typeof entry.content === 'string' ? entry.content : '',
      };
      items.push(take(item, entry, 'attachments', 'messageId', 'timestamp'));
      callOrder.set(item, callCount);
    } else if (entry.role === 'assistant' && typeof entry.content === 'string') {
      const begun = entry.messageId === undefined ? undefined : replies.get(entry.messageId);
      if (begun) {
        begun.content += entry.content;
        continue;
      }
      const item: AssistantTranscriptItem = { type: 'assistant', content: entry.content };
      take(item, entry, ...REPLY_DETAILS);
      if (item.messageId !== undefined) replies.set(item.messageId, item);
      items.push(item);
    }
  }
  return items;
}

/**
 * Sorts parallel calls by when they were made, as they were shown during the turn, not by when they ended. A call that
 * ended after the agent had picked up a steer is also before that steer.
 */
function insertInCallOrder(
  items: TranscriptItem[],
  item: ToolTranscriptItem,
  callOrder: ReadonlyMap<TranscriptItem, number>,
): void {
  const order = callOrder.get(item) ?? Infinity;
  let index = items.length;
  for (let before = items[index - 1]; before?.type === 'tool' || before?.type === 'user'; before = items[index - 1]) {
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
  const args = call?.args ?? {};
  if (!id || !name || isModelChoice(name, args)) return undefined;
  const result = typeof content === 'string' ? content : '';
  const durationMs = durations?.get(id) ?? call?.durationMs;
  const item: ToolTranscriptItem = {
    ...call,
    type: 'tool',
    id,
    name: resolveToolName(name),
    ownName: ownToolName(name) ?? call?.ownName,
    args,
    result: name === 'think' ? withoutThoughtHeading(result) : result,
  };
  take(item, message, 'success', 'requestedModelId', 'responseModelId', 'diffs', 'timestamp');
  if (durationMs !== undefined) item.durationMs = durationMs;
  if (!isHandoff(message)) return item;
  item.handoff = true;
  const settled = settles?.get(id);
  if (settled?.isError) item.success = false;
  if (settles && !settled) item.backgroundRunning = true;
  return item;
}

/** Returns how the latest background command with this id of the agent has ended, or undefined if it is running. */
export function settleOf(
  { messages, backgroundSettles }: ParsedSession,
  agentId: string,
): BackgroundSettle | undefined {
  const call = messages.findLast(
    (entry) => entry.role === 'tool' && isHandoff(entry) && bareToolCallId(entry.tool_call_id) === agentId,
  );
  return backgroundSettles.get(call?.role === 'tool' ? call.tool_call_id : agentId);
}
