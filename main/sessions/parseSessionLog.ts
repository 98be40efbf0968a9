// Turns the text of a harness session log into a clean, ordered conversation, with what else the log knows of the
// session. The log is another program's: ids repeat, results are missing, ratings and subagent states come later.
import { canonicalModelRef, canonicalModelRefOf, MULTI_MODEL_ID } from '@/shared/constants/models';
import {
  BASH_BACKGROUND_SETTLE,
  FEEDBACK_SUMMARY,
  MULTI_MODEL_ENABLED,
  PERMISSION_MODE_RECORD,
  ROUTED_MODEL_RESOLUTION,
  SUBAGENT_RECORD_TYPE,
  TURN_ERROR_CLASSIFICATION,
  VEXEL_ARTIFACTS,
} from '@/shared/acp/sessionLog';
import { fileUriFromPath } from '@/shared/acp/content';
import { GLOBAL_TODO_SCOPE_KIND, readTodoSnapshot } from '@/shared/tools/todos';
import { isTodoToolName } from '@/shared/tools/toolNames';
import { isPermissionMode, type ModelHistoryEntry, type PermissionMode } from '@/shared/types/session';
import type {
  ArtifactItem,
  AssistantChatMessage,
  ChatEntry,
  ChatToolCall,
  MessageFeedback,
  RoutingDecisionItem,
  SubagentItem,
  SubagentRecord,
  SubagentStatus,
  TodoItem,
  ToolChatMessage,
} from '@/shared/types/transcript';
import { parseTurnErrorData, type TurnError } from '@/shared/types/turnError';
import { basenamePath } from '@/shared/utils/attachments';
import { compactionMarkerId } from '@/shared/utils/sessions';
import { parseEvent, type HarnessLogEvent, type HarnessMessage } from './harnessLog';

export interface BackgroundSettle {
  isError: boolean;
}

/** Shared by everybody who reads the same log, so nobody changes it. */
export interface ParsedSession {
  messages: ChatEntry[];
  modelHistory: ModelHistoryEntry[];
  permissionMode?: PermissionMode;
  /** By the ids that the messages carry. */
  toolCallDurations: Map<string, number>;
  /** The session-wide list after the last successful todo call. */
  todos?: TodoItem[];
  /** The failure that ended the last turn, when no prompt followed it. */
  turnError?: TurnError;
  /** Background commands that finished, by the call id as logged. */
  backgroundSettles: Map<string, BackgroundSettle>;
  title?: string;
  createdAt?: string;
  updatedAt?: string;
  cwd?: string;
}

export const emptyParsedSession = (): ParsedSession => ({
  messages: [],
  modelHistory: [],
  toolCallDurations: new Map(),
  backgroundSettles: new Map(),
});

type Raw = Record<string, unknown>;
interface ToolCallBlock {
  type: 'toolCall';
  id: string;
  name: string;
  arguments?: unknown;
}

const isObject = (value: unknown): value is Raw => typeof value === 'object' && value !== null;
const isRecord = (value: unknown): value is Raw => isObject(value) && !Array.isArray(value);
const text = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);
const isToolCall = (block: unknown): block is ToolCallBlock =>
  isObject(block) && block.type === 'toolCall' && typeof block.id === 'string' && typeof block.name === 'string';
const isUserLine = (event: HarnessLogEvent): boolean => event.message?.role === 'user' && event.type === 'message';
const messageTime = (event: HarnessLogEvent): number => event.message?.timestamp ?? event.time;

export const parseSessionJsonl = (log: string): ParsedSession => buildSession(readEvents(log, []));

/** Adds the readable lines of a text, in the file's order. */
export function readEvents(log: string, events: HarnessLogEvent[]): HarnessLogEvent[] {
  for (const line of log.split('\n')) {
    const trimmed = line.trim();
    const event = trimmed ? parseEvent(trimmed) : null;
    if (event) events.push(event);
  }
  return events;
}

/** Takes the events over: it sorts them and changes their ids. */
export function buildSession(events: HarnessLogEvent[]): ParsedSession {
  const result = emptyParsedSession();
  if (events.length === 0) return result;
  // Lines of the same time stay in the file's order.
  if (events.some(({ time }, index) => time < (events[index - 1]?.time ?? time))) events.sort((a, b) => a.time - b.time);

  const header = events.find(({ type }) => type === 'session');
  result.createdAt = header?.timestamp;
  result.cwd = header?.cwd;
  result.title = events.findLast(({ type, name }) => type === 'session_info' && name)?.name;

  const calls = repairToolCallIds(events);
  new ConversationBuilder(events, calls, result).build();

  result.turnError = extractTurnError(events);
  result.todos = extractTodos(result.messages);
  result.updatedAt ??= result.createdAt;
  return result;
}

interface LoggedCall {
  start: number;
  /** A result stands somewhere in the log, before or after the call. */
  answered: boolean;
}

/**
 * The harness may use a tool-call id again in another turn, but the page finds calls by id: each one gets the number of
 * its assistant line as a prefix, and results and subagents are pointed to it. Gives the calls by their new ids.
 */
function repairToolCallIds(events: readonly HarnessLogEvent[]): Map<string, LoggedCall> {
  const calls = new Map<string, LoggedCall>();
  /** The number of an assistant line by the line's id. */
  const lineNumbers = new Map<string, number>();
  const firstOf = new Map<string, string>();
  let assistantLine = -1;
  for (const event of events) {
    if (event.type !== 'message' || event.message?.role !== 'assistant') continue;
    assistantLine++;
    if (event.id) lineNumbers.set(event.id, assistantLine);
    for (const block of event.message.content) {
      if (!isToolCall(block)) continue;
      const id = `loaded-${assistantLine}-${block.id}`;
      if (!firstOf.has(block.id)) firstOf.set(block.id, id);
      calls.set(id, { start: messageTime(event), answered: false });
      block.id = id;
    }
  }

  const resolve = (event: HarnessLogEvent, id: string): string => {
    const ofParent = `loaded-${lineNumbers.get(event.parentId ?? '')}-${id}`;
    return calls.has(ofParent) ? ofParent : (firstOf.get(id) ?? id);
  };
  for (const event of events) {
    const { message, data } = event;
    if (event.type === 'message' && message?.role === 'toolResult' && message.toolCallId) {
      message.toolCallId = resolve(event, message.toolCallId);
      const call = calls.get(message.toolCallId);
      if (call) call.answered = true;
    } else if (event.customType === SUBAGENT_RECORD_TYPE && isObject(data) && typeof data.toolCallId === 'string' && data.toolCallId) {
      data.toolCallId = resolve(event, data.toolCallId);
    }
  }
  return calls;
}

/** Walks the lines once, in time order, and writes what they give into the result. */
class ConversationBuilder {
  /** Chat messages so far; extra entries don't count as such. */
  private messageCount = 0;
  private readonly subagents = new Map<string, SubagentItem>();
  /** The calls of replies that have both thoughts and others. */
  private readonly thoughtful: { thinkCalls: ChatToolCall[]; calls: ChatToolCall[] }[] = [];
  /** The reply that the next rating belongs to. */
  private ratingTarget: AssistantChatMessage | undefined;
  private multiModel = false;
  private readonly multiModelByChange = new Map<string, boolean>();

  constructor(
    private readonly events: readonly HarnessLogEvent[],
    private readonly calls: ReadonlyMap<string, LoggedCall>,
    private readonly result: ParsedSession,
  ) {
    for (const { customType, parentId, data } of events) {
      if (customType === MULTI_MODEL_ENABLED && parentId) this.multiModelByChange.set(parentId, data === true);
    }
  }

  build(): void {
    for (const event of this.events) {
      if (event.type === 'message') this.addMessage(event);
      else if (event.type === 'custom') this.readCustom(event);
      else if (event.type === 'model_change') this.changeModel(event);
      else if (event.type === 'compaction') {
        this.result.messages.push({
          type: 'compaction',
          role: 'compaction',
          content: null,
          id: event.id ?? compactionMarkerId(),
          tokensBefore: event.tokensBefore,
        });
      }
    }
    this.measureThinking();
  }

  private push(message: ChatEntry): void {
    this.result.messages.push(message);
    this.messageCount++;
  }

  private addMessage(event: HarnessLogEvent): void {
    const { message } = event;
    if (message?.role === 'user') {
      this.push({ role: 'user', content: readBlocks(message).text, messageId: event.id, timestamp: messageTime(event) });
      this.ratingTarget = undefined;
    } else if (message?.role === 'assistant') {
      this.addReply(event, message);
    } else if (message?.role === 'toolResult') {
      this.addToolResult(event, message);
    } else {
      return;
    }
    this.result.updatedAt = event.timestamp;
  }

  private addToolResult(event: HarnessLogEvent, message: HarnessMessage): void {
    const id = message.toolCallId ?? '';
    const timestamp = messageTime(event);
    this.push({
      role: 'tool',
      content: readBlocks(message).text,
      tool_call_id: id,
      name: message.toolName ?? '',
      success: message.isError !== true && message.details?.isError !== true,
      details: message.details,
      timestamp,
    });
    const start = this.calls.get(id)?.start;
    if (start !== undefined && timestamp > start) this.result.toolCallDurations.set(id, timestamp - start);
  }

  private addReply(event: HarnessLogEvent, message: HarnessMessage): void {
    const timestamp = messageTime(event);
    const { text: content, thoughts, calls } = readBlocks(message);
    const thinkCalls = thoughts.map((thought, index): ChatToolCall => {
      const id = `think-${event.id ?? event.timestamp}-${index}`;
      this.push({
        role: 'tool',
        content: thought.replace(/^Thinking:\s*/, ''),
        tool_call_id: id,
        name: 'think',
        success: true,
        timestamp,
      });
      return { id, name: 'think', args: {} };
    });
    if (thinkCalls.length > 0 && calls.length > 0) this.thoughtful.push({ thinkCalls, calls });
    const toolCalls = [...thinkCalls, ...calls];
    const reply: AssistantChatMessage = {
      role: 'assistant',
      content,
      messageId: event.id,
      requestedModelId: message.requestedModel === undefined ? undefined : canonicalModelRef(message.requestedModel),
      responseModelId: message.responseModel === undefined ? undefined : canonicalModelRef(message.responseModel),
      stopReason: message.stopReason,
      timestamp,
      tool_calls: toolCalls.length > 0 ? toolCalls : undefined,
    };
    this.push(reply);
    if (content.trim() !== '') this.ratingTarget = reply;

    // A call without a result would look as if it still ran.
    for (const { id, name } of calls) {
      const call = this.calls.get(id);
      if (!call || call.answered) continue;
      call.answered = true;
      this.push({ role: 'tool', content: '', tool_call_id: id, name, success: false });
    }
  }

  private readCustom({ customType, data }: HarnessLogEvent): void {
    switch (customType) {
      case MULTI_MODEL_ENABLED:
        this.multiModel = data === true;
        break;
      case PERMISSION_MODE_RECORD:
        if (isObject(data) && isPermissionMode(data.mode)) this.result.permissionMode = data.mode;
        break;
      case FEEDBACK_SUMMARY: {
        const feedback = parseFeedbackSummary(data);
        if (feedback && this.ratingTarget) this.ratingTarget.feedback ??= feedback;
        break;
      }
      case ROUTED_MODEL_RESOLUTION: {
        const decision = parseRoutingDecision(data);
        if (decision) this.result.messages.push(decision);
        break;
      }
      case VEXEL_ARTIFACTS:
        this.result.messages.push(...parseGeneratedArtifacts(data));
        break;
      case SUBAGENT_RECORD_TYPE:
        this.addSubagent(parseSubagentRecord(data));
        break;
      case BASH_BACKGROUND_SETTLE:
        if (isObject(data) && typeof data.toolCallId === 'string' && data.toolCallId) {
          this.result.backgroundSettles.set(data.toolCallId, { isError: data.isError === true });
        }
        break;
    }
  }

  /** A subagent has one entry, where it started, which shows its latest state. */
  private addSubagent(subagent: SubagentRecord | undefined): void {
    if (!subagent) return;
    const known = this.subagents.get(subagent.id);
    if (known) {
      known.subagent = subagent;
      return;
    }
    const item: SubagentItem = { type: 'subagent', role: 'subagent', content: null, subagent };
    this.subagents.set(subagent.id, item);
    this.result.messages.push(item);
  }

  private changeModel({ id, provider, modelId }: HarnessLogEvent): void {
    const multiModel = this.multiModelByChange.get(id ?? '') ?? this.multiModel;
    const model = multiModel ? MULTI_MODEL_ID : provider && modelId ? `${provider}/${modelId}` : undefined;
    const { modelHistory } = this.result;
    if (model && model !== modelHistory.at(-1)?.modelId) modelHistory.push({ messageIndex: this.messageCount, modelId: model });
  }

  /** The log has no times for thoughts: they count as long as the first of the reply's other calls took to answer. */
  private measureThinking(): void {
    const { toolCallDurations } = this.result;
    for (const { thinkCalls, calls } of this.thoughtful) {
      let shortest = Infinity;
      for (const { id } of calls) shortest = Math.min(shortest, toolCallDurations.get(id) ?? Infinity);
      if (shortest < Infinity) for (const { id } of thinkCalls) toolCallDurations.set(id, shortest);
    }
  }
}

function readBlocks(message: HarnessMessage): { text: string; thoughts: string[]; calls: ChatToolCall[] } {
  const texts: string[] = [];
  const thoughts: string[] = [];
  const calls: ChatToolCall[] = [];
  for (const block of message.content) {
    if (!isObject(block)) continue;
    if (block.type === 'text' && typeof block.text === 'string') texts.push(block.text);
    else if (block.type === 'thinking' && typeof block.thinking === 'string') thoughts.push(block.thinking);
    else if (isToolCall(block)) calls.push({ id: block.id, name: block.name, args: isRecord(block.arguments) ? block.arguments : {} });
  }
  // Most messages have one text, which may be long: joining would copy it.
  return { text: texts.length === 1 ? texts[0]! : texts.join('\n'), thoughts, calls };
}

function parseFeedbackSummary(data: unknown): MessageFeedback | undefined {
  if (!isObject(data)) return undefined;
  const { sentiment, reason } = data;
  if (sentiment !== 'positive' && sentiment !== 'negative') return undefined;
  return typeof reason === 'string' ? { sentiment, reason } : { sentiment };
}

function parseRoutingDecision(data: unknown): RoutingDecisionItem | undefined {
  if (!isObject(data)) return undefined;
  const { requestedId, provider, modelId } = data;
  if (typeof requestedId !== 'string' || typeof provider !== 'string' || typeof modelId !== 'string') return undefined;
  return {
    type: 'routing-decision',
    role: 'routing-decision',
    content: null,
    requestedModelId: canonicalModelRef(requestedId),
    routedModelId: canonicalModelRefOf(provider, modelId),
  };
}

function parseGeneratedArtifacts(data: unknown): ArtifactItem[] {
  if (!isObject(data) || !Array.isArray(data.artifacts)) return [];
  return data.artifacts.flatMap((item: unknown): ArtifactItem[] => {
    if (!isObject(item) || typeof item.path !== 'string' || !item.path) return [];
    const artifact = {
      uri: fileUriFromPath(item.path),
      name: text(item.name) ?? basenamePath(item.path),
      mimeType: text(item.mimeType),
    };
    return [{ type: 'artifact', role: 'artifact', content: null, artifact }];
  });
}

const SUBAGENT_STATUSES: Readonly<Record<string, SubagentStatus>> = {
  completed: 'completed',
  success: 'completed',
  failed: 'failed',
  error: 'failed',
  aborted: 'aborted',
  cancelled: 'aborted',
  canceled: 'aborted',
  running: 'running',
  queued: 'running',
  started: 'running',
};

function epochMs(value: unknown): number | undefined {
  const time = typeof value === 'string' ? Date.parse(value) : value;
  return typeof time === 'number' && Number.isFinite(time) ? time : undefined;
}

function parseSubagentRecord(data: unknown): SubagentRecord | undefined {
  if (!isObject(data) || typeof data.id !== 'string' || !data.id) return undefined;
  const type = text(data.type);
  const status = text(data.status) ?? '';
  const startedAt = epochMs(data.startedAt);
  const completedAt = epochMs(data.completedAt);
  return {
    id: data.id,
    type: type?.trim() ? type : 'Agent',
    description: text(data.description) ?? '',
    status: Object.hasOwn(SUBAGENT_STATUSES, status) ? SUBAGENT_STATUSES[status]! : 'unknown',
    toolCallId: text(data.toolCallId) || undefined,
    startedAt,
    completedAt,
    durationMs: startedAt === undefined || completedAt === undefined ? undefined : Math.max(0, completedAt - startedAt),
    abortReason: text(data.abortReason),
    result: text(data.result),
    sessionFile: text(data.sessionFile ?? data.outputFile) || undefined,
  };
}

// ---- The failure of the last turn

/** How many lines a failure and the reply that it ended may lie apart. */
const MAX_PAIR_DISTANCE = 3;

const isClassification = (event: HarnessLogEvent): boolean => event.customType === TURN_ERROR_CLASSIFICATION;

function extractTurnError(events: readonly HarnessLogEvent[]): TurnError | undefined {
  const index = events.findLastIndex((event) => isClassification(event) || isUserLine(event));
  const event = events[index];
  if (!event || !isClassification(event) || !isRecord(event.data)) return undefined;
  const { reason, retryAtMs, rawMessage } = event.data;
  const message = nearestAssistantError(events, index) ?? visibleRawMessage(rawMessage);
  if (!message) return undefined;
  const data = parseTurnErrorData({ kind: reason, retryAtMs });
  return {
    text: message,
    ...(data && data.kind !== 'auth' && { ...data, kind: data.kind }),
    occurredAt: event.timestamp,
  };
}

function nearestAssistantError(events: readonly HarnessLogEvent[], index: number): string | undefined {
  for (let at = index - 1; at >= Math.max(0, index - MAX_PAIR_DISTANCE); at--) {
    const event = events[at]!;
    if (isClassification(event) || isUserLine(event)) break;
    const message = finalError(event);
    if (message) return message;
  }
  return events.slice(index + 1, index + 1 + MAX_PAIR_DISTANCE).map(finalError).find(Boolean);
}

/** The error of an assistant line, unless it only says that the harness tries again. */
function finalError({ type, message }: HarnessLogEvent): string | undefined {
  if (type !== 'message' || message?.role !== 'assistant' || !message.errorMessage) return undefined;
  return /^\s*Retrying/.test(message.errorMessage) ? undefined : message.errorMessage;
}

/** Some providers' errors arrive as a JSON envelope around the message that a person can read. */
function visibleRawMessage(rawMessage: unknown): string | undefined {
  if (typeof rawMessage !== 'string') return undefined;
  if (rawMessage.trimStart().startsWith('{')) {
    try {
      const { error } = JSON.parse(rawMessage) as { error?: unknown };
      if (isObject(error) && typeof error.message === 'string') return error.message;
    } catch {
      // Not an envelope: the text itself is the message.
    }
  }
  return rawMessage;
}

// ---- Todos

function extractTodos(messages: readonly ChatEntry[]): TodoItem[] | undefined {
  const isTodoResult = (entry: ChatEntry): entry is ToolChatMessage =>
    entry.role === 'tool' && entry.success === true && isTodoToolName(entry.name);
  for (let index = messages.length - 1; index >= 0; index--) {
    const entry = messages[index]!;
    if (!isTodoResult(entry)) continue;
    const snapshot = readTodoSnapshot(entry.details);
    if (snapshot?.scopeKind === GLOBAL_TODO_SCOPE_KIND) return snapshot.todos;
  }
  return undefined;
}
