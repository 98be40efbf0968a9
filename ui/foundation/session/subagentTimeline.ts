// The conversation of a subagent, for its read-only tab. It is built from the updates that the subagent sends while it
// runs, or from its stored transcript afterwards.
import { readSubagentSessionLink } from '@/shared/acp/content';
import { SESSION_UPDATE, type SessionUpdateKind } from '@/shared/acp/protocol';
import type { SubagentNotification } from '@/shared/acp/subagents';
import { extractToolCallParts } from '@/shared/tools/toolContent';
import { ownToolName, toolNameOf } from '@/shared/tools/toolNames';
import type { ToolCallLocation } from '@/shared/types/toolCall';
import type { TodoItem, TranscriptItem } from '@/shared/types/transcript';
import { asText, isRecord } from '@/shared/utils/unknownValues';
import { loadedContext, projectLoadedTranscript } from './loadedTranscript';
import { emptySession } from './sessionRecord';
import { toolStateStatus } from './toolCallEvents';
import type { SessionViewState, TimelineItem, ToolCallState } from './types';

/** A message between sessions that arrives in chunks. */
const SESSION_MESSAGE_CHUNK = 'session_message_chunk';

/** A session that only shows a stored transcript. Its replies can't be rated. */
export function projectTranscriptState(
  session: SessionViewState,
  messages: readonly TranscriptItem[],
): SessionViewState {
  return { ...session, ...projectLoadedTranscript(messages, session.toolCalls), ...loadedContext(session, {}) };
}

interface MessageRow {
  kind: 'message';
  id: string;
  role: 'user' | 'assistant';
  text: string;
}

interface ThoughtRow {
  kind: 'thought';
  id: string;
  text: string;
}

interface ToolRow {
  kind: 'tool';
  id: string;
  title?: string | null;
  toolName?: string | null;
  toolKind?: string | null;
  call: Omit<ToolCallState, 'name'>;
}

/** Progress, background work and durations aren't shown. */
type ShownField = Exclude<
  keyof ToolCallState,
  'name' | 'createdAt' | 'durationMs' | 'generatedChars' | 'backgroundWaitCommands' | 'handoff' | 'backgrounded'
>;

/** `place` is the row's index in the timeline. A reply without visible text has none yet. */
type Row = (MessageRow | ThoughtRow | ToolRow) & { place?: number };
type Update = SubagentNotification['update'];

/**
 * The conversation from all updates received so far. The updates themselves aren't kept: while a command runs, each one
 * repeats its whole output. The cost of an update doesn't grow with the conversation.
 */
export class SubagentConversation {
  private readonly rows = new Map<string, Row>();
  private readonly changed = new Set<Row>();
  private readonly timeline: TimelineItem[] = [];
  private todos?: TodoItem[];
  private shown: SessionViewState;
  /** The type of the first update. */
  beginsWith?: string;

  constructor(private readonly childSessionId: string) {
    this.shown = { ...emptySession(childSessionId), timelineHydrated: true };
  }

  apply(update: Update): void {
    this.beginsWith ??= update.sessionUpdate;
    switch (update.sessionUpdate as SessionUpdateKind | typeof SESSION_MESSAGE_CHUNK) {
      case SESSION_UPDATE.userMessageChunk:
      case SESSION_UPDATE.agentMessageChunk:
      case SESSION_UPDATE.agentThoughtChunk:
        return this.addChunk(update);
      case SESSION_UPDATE.sessionMessage:
        return this.addDirectedMessage(update);
      case SESSION_MESSAGE_CHUNK: {
        const text = chunkText(update);
        if (text !== undefined && typeof update.messageId === 'string') this.directedMessage(update).text += text;
        return;
      }
      case SESSION_UPDATE.toolCall:
      case SESSION_UPDATE.toolCallUpdate:
        return this.addToolCall(update);
      case SESSION_UPDATE.plan:
        this.todos = recordsOf(update.entries).map(({ content, status }) => ({ content, status }) as TodoItem);
        return;
      // These aren't part of the conversation.
      case SESSION_UPDATE.sessionInfo:
      case SESSION_UPDATE.availableCommands:
      case SESSION_UPDATE.configOption:
      case SESSION_UPDATE.usage:
      case SESSION_UPDATE.subagent:
    }
  }

  private rowFor<R extends Row>(key: string, create: () => R): R {
    const row = (this.rows.get(key) as R | undefined) ?? create();
    this.rows.set(key, row);
    this.changed.add(row);
    return row;
  }

  /** Chunks without a message id can't be joined, so each one gets its own row. */
  private addChunk({ sessionUpdate, messageId, content }: Update): void {
    const text = chunkText({ content });
    if (text === undefined) return;
    const key = `${sessionUpdate}:${messageId ?? `anonymous:${this.rows.size}`}`;
    const id = typeof messageId === 'string' ? messageId : key;
    const role = sessionUpdate === SESSION_UPDATE.userMessageChunk ? 'user' : 'assistant';
    const isThought = sessionUpdate === SESSION_UPDATE.agentThoughtChunk;
    this.rowFor<MessageRow | ThoughtRow>(key, () =>
      isThought ? { kind: 'thought', id, text: '' } : { kind: 'message', id, role, text: '' },
    ).text += text;
  }

  /** A message between sessions. Until its sender is known, it is shown as the user's. */
  private directedMessage({ messageId }: Update): MessageRow {
    const id = String(messageId);
    return this.rowFor(`session_message:${id}`, () => ({ kind: 'message', id, role: 'user', text: '' }));
  }

  private addDirectedMessage(update: Update): void {
    const message = this.directedMessage(update);
    if ('senderSessionId' in update)
      message.role = update.senderSessionId === this.childSessionId ? 'assistant' : 'user';
    if (update.content !== undefined) message.text = textContents(update.content);
  }

  /** An announcement contains everything that is known; an update contains only what changed. */
  private addToolCall(update: Update): void {
    const id = String(update.toolCallId);
    const row = this.rowFor<ToolRow>(`tool:${id}`, () => ({
      kind: 'tool',
      id,
      call: { id, args: {}, content: '', status: 'pending' },
    }));
    const isAnnouncement = update.sessionUpdate === SESSION_UPDATE.toolCall;
    const isGiven = (field: string) => isAnnouncement || field in update;
    if (isGiven('title')) row.title = update.title as string | null;
    if (isGiven('kind')) row.toolKind = update.kind as string | null;
    if (isAnnouncement || update.name) row.toolName = update.name as string | null;

    const { call } = row;
    const { text = '', diffs } = isGiven('content')
      ? extractToolCallParts(update.content)
      : { text: call.content, diffs: call.diffs ?? [] };
    row.call = {
      id,
      status: isGiven('status') ? (toolStateStatus(update.status as string | null) ?? 'pending') : call.status,
      args: isRecord(update.rawInput) ? update.rawInput : isAnnouncement ? {} : call.args,
      locations: isGiven('locations') ? ((update.locations as ToolCallLocation[] | null) ?? undefined) : call.locations,
      content: text,
      diffs: diffs.length > 0 ? diffs : undefined,
      subagentSessionId: readSubagentSessionLink(update.content) ?? call.subagentSessionId,
      ownName: ownToolName(row.toolName),
    } satisfies Record<ShownField, unknown>;
  }

  /** Writes the changed rows into the session. All other rows stay the same objects. */
  show(): SessionViewState {
    let { messages, thoughts, toolCalls, timeline, streamingMessageId, turnStartIndex } = this.shown;
    for (const row of this.changed) {
      const { id } = row;
      let item: TimelineItem | undefined;
      if (row.kind === 'tool') {
        const name = toolNameOf({ name: row.toolName, kind: row.toolKind, title: row.title });
        toolCalls = toolCalls.with(id, { ...row.call, name });
        item = { kind: 'tool', id };
      } else if (row.kind === 'thought') {
        thoughts = thoughts.with(id, { messageId: id, text: row.text, done: true });
        item = { kind: 'thought', id };
      } else if (row.role === 'user') {
        messages = messages.with(id, { id, role: 'user', text: row.text });
        item = { kind: 'user-message', id, steerPending: false };
      } else {
        messages = messages.with(id, { id, role: 'assistant', text: row.text });
        streamingMessageId = id;
        if (row.place !== undefined || row.text.trim() !== '') item = { kind: 'assistant-message', id };
      }
      if (!item || this.timeline[row.place ?? -1]?.kind === item.kind) continue;
      row.place ??= this.timeline.length;
      this.timeline[row.place] = item;
      if (item.kind === 'user-message') turnStartIndex = row.place;
      timeline = NEW_ROWS;
    }
    this.changed.clear();
    if (timeline === NEW_ROWS) timeline = [...this.timeline];
    const { todos } = this;
    this.shown = { ...this.shown, messages, thoughts, toolCalls, timeline, streamingMessageId, turnStartIndex, todos };
    return this.shown;
  }
}

const NEW_ROWS: readonly TimelineItem[] = [];

const recordsOf = (value: unknown): Record<string, unknown>[] => (Array.isArray(value) ? value.filter(isRecord) : []);

const chunkText = ({ content }: Record<string, unknown>): string | undefined =>
  isRecord(content) && content.type === 'text' ? asText(content.text) : undefined;

const textContents = (content: unknown): string =>
  recordsOf(content)
    .map((block) => chunkText({ content: block }) ?? '')
    .join('');
