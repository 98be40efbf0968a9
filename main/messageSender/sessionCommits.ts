// Converts what a turn has streamed into the messages of its session, and stores them.
import { createLogger } from '@/main/core/logging';
import { containsPrompt, mergeTurnWindow } from '@/main/sessions/sessionRecord';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { Session } from '@/shared/types/session';
import { toolCallFields } from '@/shared/types/toolCall';
import type { ChatMessage, ChatToolCall } from '@/shared/types/transcript';
import type { PendingSend } from './pendingSends';
import type { StreamContext, TextSegment, ToolSegment } from './streamContext';

const log = createLogger('messageSender.sessionCommits');

const hasText = (text: string): boolean => /\S/.test(text);

/**
 * Ends the current text when a tool call or a thought begins. White space alone isn't stored as a text, but becomes the
 * beginning of the next one.
 */
export function endTextSegment(context: StreamContext): void {
  if (!hasText(context.streamingText)) return;
  const { streamingText: content, activeMessageId: messageId, activeAttribution: attribution } = context;
  context.pendingSegments.push({ type: 'text', content, messageId, attribution, endedAt: Date.now() });
  context.streamingText = '';
  context.activeMessageId = undefined;
}

/** How a turn has ended. It decides the result of tool calls whose end the agent never reported. */
export type TurnEnd = 'completed' | 'interrupted';

/**
 * Moves the pending segments into the snapshot's messages. Without `end`, tool calls that are still running stay
 * pending. A second call adds nothing.
 */
export function commitPendingSegments(context: StreamContext, end?: TurnEnd): void {
  endTextSegment(context);
  context.streamingText = '';
  const { messages } = context.snap;
  const running: ToolSegment[] = [];
  let group: ToolSegment[] = [];
  const closeGroup = () => {
    if (group.length > 0) messages.push(...toolMessages(group, end));
    group = [];
  };
  for (const segment of context.pendingSegments) {
    if (segment.type === 'text') {
      closeGroup();
      addText(messages, segment);
    } else if (segment.type === 'steer') {
      closeGroup();
      const { content, timestamp } = segment;
      messages.push({ role: 'user', content, timestamp });
    } else if (segment.success === undefined && !end) {
      running.push(segment);
    } else {
      // If an id was used again, put the second call in a new group: a result belongs to the latest call with its id.
      if (group.some(({ id }) => id === segment.id)) closeGroup();
      group.push(segment);
    }
  }
  closeGroup();
  context.pendingSegments = running;
}

/**
 * Returns the turn as it would be stored now. The turn itself doesn't change, so its open calls still receive updates.
 */
function committedCopy(context: StreamContext, end?: TurnEnd): StreamContext {
  const messages = context.snap.messages.map((message) => ({ ...message }));
  const copy = { ...context, snap: { ...context.snap, messages }, pendingSegments: [...context.pendingSegments] };
  commitPendingSegments(copy, end);
  return copy;
}

function addText(messages: ChatMessage[], { content, messageId, attribution, endedAt }: TextSegment): void {
  const last = messages.at(-1);
  if (last?.role === 'assistant' && last.content !== null && messageId !== undefined && last.messageId === messageId) {
    last.content += content;
  } else {
    messages.push({ role: 'assistant', content, messageId, ...attribution, timestamp: endedAt });
  }
}

function storedCall(segment: ToolSegment): ChatToolCall {
  const { content: _content, diffs: _diffs, ...call } = toolCallFields(segment);
  return { ...call, id: segment.id };
}

function toolMessages(group: ToolSegment[], end: TurnEnd | undefined): ChatMessage[] {
  const timestamp = Date.now();
  return [
    {
      role: 'assistant',
      content: null,
      tool_calls: group.map(storedCall),
      timestamp,
    },
    ...group.map(({ id, name, content = '', success, handoff, diffs, endedAt = timestamp }): ChatMessage => ({
      role: 'tool',
      content,
      tool_call_id: id,
      name,
      // A call that continues in the background hasn't failed, even if its turn was interrupted.
      success: success ?? (end === 'completed' || !!handoff),
      diffs,
      timestamp: endedAt,
    })),
  ];
}

/** Stores the turn's messages. A failure is only logged, so that the turn can continue. */
export async function persistStreamContext(
  sessionStore: Pick<SessionStore, 'mergeSnapshot'>,
  { id, acpSessionId, snap, baselineMessageCount }: StreamContext,
): Promise<void> {
  try {
    await sessionStore.mergeSnapshot(snap, { baselineMessageCount });
  } catch (error) {
    log.error({ sessionId: id, acpSessionId }, 'failed to persist streaming conversation', error);
  }
}

/** Stores a turn that is still running, without changing it. With `end`, it is stored as if it had ended that way. */
export const persistRunningTurn = (
  sessionStore: Pick<SessionStore, 'mergeSnapshot'>,
  turn: StreamContext,
  end?: TurnEnd,
): Promise<void> => persistStreamContext(sessionStore, committedCopy(turn, end));

/** Returns the session as it would be stored now, together with a prompt whose turn has not begun yet. */
export function withPendingMessages(session: Session, { prompt, turn }: Partial<PendingSend> = {}): Session {
  if (turn) {
    const { messages } = committedCopy(turn).snap;
    return { ...session, messages: mergeTurnWindow(session.messages, messages, turn.baselineMessageCount) };
  }
  if (!prompt?.messageId || containsPrompt(session, prompt.messageId)) return session;
  return { ...session, messages: [...session.messages, prompt] };
}

export type StoredPrompt = Pick<StreamContext, 'snap' | 'baselineMessageCount'>;

/**
 * Stores the prompt that begins a turn. If that fails, the prompt is sent anyway: the store keeps it in memory and
 * informs the user.
 */
export async function storePrompt(
  sessionStore: Pick<SessionStore, 'savePreservingVolatile'>,
  prompt: StoredPrompt,
): Promise<void> {
  const { snap } = prompt;
  try {
    const saved = await sessionStore.savePreservingVolatile(snap, { touch: true });
    // Steers may have been added since the session was read.
    if (saved) prompt.baselineMessageCount = saved.messages.length - snap.messages.length;
  } catch (error) {
    log.warn({ sessionId: snap.id }, 'failed to persist a prompt', error);
  }
}

/** Removes the prompt and everything after it from the record, because the prompt returns to the composer. */
export async function takePromptBack(
  sessionStore: Pick<SessionStore, 'savePreservingVolatile'>,
  pending: PendingSend,
  { snap, baselineMessageCount }: StoredPrompt,
): Promise<void> {
  pending.prompt = undefined;
  try {
    await sessionStore.savePreservingVolatile(
      { ...snap, messages: [], turnError: undefined },
      { baselineMessageCount },
    );
  } catch (error) {
    log.warn({ sessionId: snap.id }, 'undelivered rollback persist failed', error);
  }
}
