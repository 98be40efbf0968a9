// The conversation of a subagent, for its read-only tab: from the updates that its session sends while it lives, or from
// its stored transcript afterwards.
import { SESSION_UPDATE } from '@/shared/acp/protocol';
import type { SubagentNotification } from '@/shared/acp/subagents';
import { extractToolCallParts } from '@/shared/tools/toolContent';
import { toolNameOf } from '@/shared/tools/toolNames';
import type { LoadMessagesContext } from '@/shared/types/session';
import type {
  TodoItem,
  ToolCallLocation,
  ToolDiff,
  ToolTranscriptItem,
  TranscriptItem,
} from '@/shared/types/transcript';
import { asText, isRecord } from '@/shared/utils/unknownValues';
import { isSubagentWorking, selectSubagentUsage, type SubagentChild } from '../stores/subagentProjection';
import { loadedContext, projectLoadedTranscript } from './loadedTranscript';
import { emptySession } from './sessionRecord';
import { toolStateStatus } from './toolCallEvents';
import type { SessionViewState } from './types';

const UNTITLED = 'Subagent';
/** A message between sessions that comes in pieces. */
const SESSION_MESSAGE_CHUNK = 'session_message_chunk';

type Transcript = {
  messages: readonly TranscriptItem[];
  context: Partial<LoadMessagesContext>;
};

/** A session that only shows a transcript; none of its replies can be rated. */
export const projectTranscriptState = (
  session: SessionViewState,
  { messages, context }: Transcript,
): SessionViewState => ({
  ...session,
  ...projectLoadedTranscript(messages, session.toolCalls),
  ...loadedContext(session, context),
});

/**
 * The stored transcript of a finished subagent.
 * @upcoming
 */
export const projectStoredSubagent = (messages: readonly TranscriptItem[]): SessionViewState =>
  projectTranscriptState(emptySession('subagent', UNTITLED), { messages, context: {} });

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
  status?: string | null;
  args: Record<string, unknown>;
  result: string;
  locations?: ToolCallLocation[];
  diffs?: ToolDiff[];
}

type Row = MessageRow | ThoughtRow | ToolRow;
type Update = SubagentNotification['update'];

/** One fold over a child's updates: its rows in the order in which each was first heard of. */
class TranscriptAccumulator {
  readonly rows = new Map<string, Row>();
  todos?: TodoItem[];

  constructor(private readonly childSessionId: string) {}

  add(update: Update): void {
    switch (update.sessionUpdate) {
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
    }
  }

  private rowFor<R extends Row>(key: string, create: () => R): R {
    const row = (this.rows.get(key) as R | undefined) ?? create();
    this.rows.set(key, row);
    return row;
  }

  /** Pieces without a message id cannot be told to belong together. */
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

  /** A message between sessions; before its head is known it reads as the user's. */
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

  /** An announcement says all that is known; an update only what changed. */
  private addToolCall(update: Update): void {
    const id = String(update.toolCallId);
    const row = this.rowFor<ToolRow>(`tool:${id}`, () => ({ kind: 'tool', id, args: {}, result: '' }));
    const isAnnouncement = update.sessionUpdate === SESSION_UPDATE.toolCall;
    const told = (field: string) => isAnnouncement || field in update;
    if (told('title')) row.title = update.title as string | null;
    if (told('kind')) row.toolKind = update.kind as string | null;
    if (told('status')) row.status = update.status as string | null;
    if (isAnnouncement || update.name) row.toolName = update.name as string | null;
    if (isRecord(update.rawInput)) row.args = update.rawInput;
    else if (isAnnouncement) row.args = {};
    if (told('locations')) row.locations = (update.locations as ToolCallLocation[] | null) ?? undefined;
    if (told('content')) replaceToolContent(row, update.content);
  }
}

const recordsOf = (value: unknown): Record<string, unknown>[] => (Array.isArray(value) ? value.filter(isRecord) : []);

const chunkText = ({ content }: Record<string, unknown>): string | undefined =>
  isRecord(content) && content.type === 'text' ? asText(content.text) : undefined;

const textContents = (content: unknown): string =>
  recordsOf(content)
    .map((block) => chunkText({ content: block }) ?? '')
    .join('');

function replaceToolContent(row: ToolRow, content: unknown): void {
  const { text = '', diffs } = extractToolCallParts(content);
  row.result = text;
  row.diffs = diffs.length > 0 ? diffs : undefined;
}

const toolTranscriptItem = (row: ToolRow): ToolTranscriptItem => ({
  type: 'tool',
  id: row.id,
  name: toolNameOf({ name: row.toolName, kind: row.toolKind, title: row.title }),
  args: row.args,
  result: row.result,
  ...(row.locations && { locations: row.locations }),
  ...(row.diffs && { diffs: row.diffs }),
});

function transcriptItem(row: Row): TranscriptItem {
  if (row.kind === 'tool') return toolTranscriptItem(row);
  if (row.kind === 'message') return { type: row.role, content: row.text, messageId: row.id };
  return { type: 'tool', id: row.id, name: 'think', args: {}, result: row.text };
}

export function projectSubagentTimeline(child: SubagentChild | undefined): SessionViewState | undefined {
  if (!child) return undefined;
  const { sessionId, title, cwd } = child.association;
  const told = new TranscriptAccumulator(sessionId);
  for (const { update } of child.notifications) told.add(update);
  const rows = [...told.rows.values()];

  const session = projectTranscriptState(emptySession(sessionId, title || UNTITLED), {
    messages: rows.map(transcriptItem),
    context: { cwd, todos: told.todos },
  });
  let { toolCalls } = session;
  for (const { id, status } of rows.filter((row) => row.kind === 'tool')) {
    const call = toolCalls.get(id);
    if (call) toolCalls = toolCalls.with(id, { ...call, status: toolStateStatus(status) ?? 'pending' });
  }
  return {
    ...session,
    toolCalls,
    streamPhase: isSubagentWorking(child) ? 'streaming' : 'idle',
    usage: selectSubagentUsage(child),
  };
}
