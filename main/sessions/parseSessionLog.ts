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
import { asText, isRecord } from '@/shared/utils/unknownValues';
import { parseEvent, type HarnessLogEvent, type HarnessMessage } from './harnessLog';

export interface BackgroundSettle {
  isError: boolean;
}

/** Shared by everybody who reads the same log, so nobody changes it. */
export interface ParsedSession {
  messages: ChatEntry[];
  modelHistory: ModelHistoryEntry[];
  permissionMode?: PermissionMode;
  /** When the log last noted them, in epoch milliseconds. */
  chosenAt: { model?: number; permissionMode?: number };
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
  chosenAt: {},
  toolCallDurations: new Map(),
  backgroundSettles: new Map(),
});

interface ToolCallBlock {
  type: 'toolCall';
  id: string;
  name: string;
  arguments?: unknown;
}

const messageTime = (event: HarnessLogEvent): number => event.message?.timestamp ?? event.time;

/** The id that a reply's thought gets, by the reply and the thought's place in it. */
export const thoughtId = (replyId: string, index: number): string => `think-${replyId}-${index}`;

export function parseSessionJsonl(log: string): ParsedSession {
  const lines = log.split('\n');
  const parse = (parser: SessionLogParser) => lines.every((line) => parser.add(line)) && parser.finish();
  return parse(new SessionLogParser()) || parse(new SessionLogParser(true)) || emptyParsedSession();
}

/**
 * Takes the lines of a log one after the other. Nearly every log is in the order of its times, and then nothing but
 * the conversation is kept of it. One that is not has to be taken again from its start, by a parser that sorts.
 */
export class SessionLogParser {
  private readonly builder = new ConversationBuilder();
  private readonly events: HarnessLogEvent[] = [];
  private lastTime = -Infinity;

  constructor(private readonly sorts = false) {}

  /** False for a line that is older than the one before; then this parser is of no more use. */
  add(line: string): boolean {
    const trimmed = line.trim();
    const event = trimmed ? parseEvent(trimmed) : null;
    if (!event) return true;
    if (this.sorts) {
      this.events.push(event);
      return true;
    }
    if (event.time < this.lastTime) return false;
    this.lastTime = event.time;
    this.builder.add(event);
    return true;
  }

  finish(): ParsedSession {
    // Lines of the same time stay in the file's order.
    for (const event of this.events.sort((a, b) => a.time - b.time)) this.builder.add(event);
    return this.builder.finish();
  }
}

interface LoggedCall {
  start: number;
  answered: boolean;
}

/** Stands among the messages until their final places are known. */
interface ModelChange {
  role: 'model-change';
  id?: string;
  /** The model, unless several shared the session. */
  modelId?: string;
  multiModel: boolean;
}

/** Puts a conversation together from the lines of its log, given in the order of their times. */
class ConversationBuilder {
  private readonly result = emptyParsedSession();
  private readonly entries: (ChatEntry | ModelChange)[] = [];
  private readonly failure = new LastFailure();

  /** By the ids that the messages carry. */
  private readonly calls = new Map<string, LoggedCall>();
  private unansweredCalls = 0;
  /** The new id of each logged call id where it came first. */
  private readonly firstOf = new Map<string, string>();
  private assistantLines = 0;
  /** The number of an assistant line by the line's id. */
  private readonly lineNumbers = new Map<string, number>();
  /** Points what came before its call to it, once all calls are known. */
  private readonly lateRepairs: (() => void)[] = [];
  /** The calls of replies that have both thoughts and others. */
  private readonly thoughtful: { thinkCalls: ChatToolCall[]; calls: ChatToolCall[] }[] = [];

  private readonly subagents = new Map<string, SubagentItem>();
  /** The reply that the next rating belongs to. */
  private ratingTarget: AssistantChatMessage | undefined;
  private multiModel = false;
  private readonly multiModelByChange = new Map<string, boolean>();

  add(event: HarnessLogEvent): void {
    const { result } = this;
    this.failure.see(event);
    switch (event.type) {
      case 'message':
        this.addMessage(event);
        break;
      case 'custom':
        this.readCustom(event);
        break;
      case 'session':
        if (result.createdAt !== undefined) break;
        result.createdAt = event.timestamp;
        result.cwd = event.cwd;
        break;
      case 'session_info':
        result.title = event.name || result.title;
        break;
      case 'model_change': {
        const modelId = event.provider && event.modelId ? `${event.provider}/${event.modelId}` : undefined;
        this.entries.push({ role: 'model-change', id: event.id, modelId, multiModel: this.multiModel });
        result.chosenAt.model = event.time;
        break;
      }
      case 'compaction':
        this.entries.push({
          type: 'compaction',
          role: 'compaction',
          content: null,
          id: event.id ?? compactionMarkerId(),
          tokensBefore: event.tokensBefore,
        });
        break;
    }
  }

  finish(): ParsedSession {
    const { result } = this;
    for (const repair of this.lateRepairs) repair();
    this.placeMessages();
    this.measureThinking();
    result.turnError = this.failure.turnError();
    result.todos = extractTodos(result.messages);
    result.updatedAt ??= result.createdAt;
    return result;
  }

  private addMessage(event: HarnessLogEvent): void {
    const { message } = event;
    if (message?.role === 'user') {
      this.entries.push({ role: 'user', content: readBlocks(message).text, messageId: event.id, timestamp: messageTime(event) });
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

  private addReply(event: HarnessLogEvent, message: HarnessMessage): void {
    const timestamp = messageTime(event);
    const { text: content, thoughts, calls } = readBlocks(message);
    const thinkCalls = thoughts.map((thought, index): ChatToolCall => {
      const id = thoughtId(event.id ?? event.timestamp, index);
      this.entries.push({
        role: 'tool',
        content: thought.replace(/^Thinking:\s*/, ''),
        tool_call_id: id,
        name: 'think',
        success: true,
        timestamp,
      });
      return { id, name: 'think', args: {} };
    });
    this.renameCalls(event, calls);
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
    this.entries.push(reply);
    if (content.trim() !== '') this.ratingTarget = reply;
  }

  /**
   * The harness may use a tool-call id again in another turn, but the page finds calls by id: each one gets the number
   * of its assistant line as a prefix.
   */
  private renameCalls(event: HarnessLogEvent, calls: readonly ChatToolCall[]): void {
    const line = this.assistantLines++;
    if (event.id) this.lineNumbers.set(event.id, line);
    for (const call of calls) {
      const id = `loaded-${line}-${call.id}`;
      if (!this.firstOf.has(call.id)) this.firstOf.set(call.id, id);
      if (!this.calls.has(id)) this.unansweredCalls++;
      this.calls.set(id, { start: messageTime(event), answered: false });
      call.id = id;
    }
  }

  /** The new id of the call that a line names: that of the line's parent, else where the id came first. */
  private callIdFor({ parentId = '' }: HarnessLogEvent, loggedId: string): string | undefined {
    const ofParent = `loaded-${this.lineNumbers.get(parentId)}-${loggedId}`;
    return this.calls.has(ofParent) ? ofParent : this.firstOf.get(loggedId);
  }

  private addToolResult(event: HarnessLogEvent, message: HarnessMessage): void {
    const loggedId = message.toolCallId ?? '';
    const id = this.callIdFor(event, loggedId);
    const timestamp = messageTime(event);
    const output: ToolChatMessage = {
      role: 'tool',
      content: readBlocks(message).text,
      tool_call_id: id ?? loggedId,
      name: message.toolName ?? '',
      success: message.isError !== true && message.details?.isError !== true,
      details: message.details,
      timestamp,
    };
    this.entries.push(output);
    if (id !== undefined) this.answer(id, timestamp);
    else {
      this.lateRepairs.push(() => {
        output.tool_call_id = this.callIdFor(event, loggedId) ?? loggedId;
        this.answer(output.tool_call_id, timestamp);
      });
    }
  }

  private answer(id: string, at: number): void {
    const call = this.calls.get(id);
    if (!call) return;
    if (!call.answered) this.unansweredCalls--;
    call.answered = true;
    if (at > call.start) this.result.toolCallDurations.set(id, at - call.start);
  }

  private readCustom(event: HarnessLogEvent): void {
    const { customType, data } = event;
    switch (customType) {
      case MULTI_MODEL_ENABLED:
        this.multiModel = data === true;
        if (event.parentId) this.multiModelByChange.set(event.parentId, this.multiModel);
        break;
      case PERMISSION_MODE_RECORD:
        if (!isRecord(data) || !isPermissionMode(data.mode)) break;
        this.result.permissionMode = data.mode;
        this.result.chosenAt.permissionMode = event.time;
        break;
      case FEEDBACK_SUMMARY: {
        const feedback = parseFeedbackSummary(data);
        if (feedback && this.ratingTarget) this.ratingTarget.feedback ??= feedback;
        break;
      }
      case ROUTED_MODEL_RESOLUTION: {
        const decision = parseRoutingDecision(data);
        if (decision) this.entries.push(decision);
        break;
      }
      case VEXEL_ARTIFACTS:
        this.entries.push(...parseGeneratedArtifacts(data));
        break;
      case SUBAGENT_RECORD_TYPE:
        this.addSubagent(event, parseSubagentRecord(data));
        break;
      case BASH_BACKGROUND_SETTLE:
        if (isRecord(data) && typeof data.toolCallId === 'string' && data.toolCallId) {
          this.result.backgroundSettles.set(data.toolCallId, { isError: data.isError === true });
        }
        break;
    }
  }

  /** A subagent has one entry, where it started, which shows its latest state. */
  private addSubagent(event: HarnessLogEvent, subagent: SubagentRecord | undefined): void {
    if (!subagent) return;
    const { toolCallId } = subagent;
    if (toolCallId) {
      const point = () => (subagent.toolCallId = this.callIdFor(event, toolCallId) ?? toolCallId);
      if (point() === toolCallId) this.lateRepairs.push(point);
    }
    const known = this.subagents.get(subagent.id);
    if (known) {
      known.subagent = subagent;
      return;
    }
    const item: SubagentItem = { type: 'subagent', role: 'subagent', content: null, subagent };
    this.subagents.set(subagent.id, item);
    this.entries.push(item);
  }

  /** Gives calls without a result a failed one, or they would look as if they still ran, and notes the models. */
  private placeMessages(): void {
    const { messages } = this.result;
    /** Other entries than chat messages don't count. */
    let messageCount = 0;
    for (const entry of this.entries) {
      if (entry.role === 'model-change') {
        this.changeModel(entry, messageCount);
        continue;
      }
      messages.push(entry);
      if (!('type' in entry)) messageCount++;
      if (this.unansweredCalls === 0 || entry.role !== 'assistant') continue;
      for (const { id, name } of entry.tool_calls ?? []) {
        const call = this.calls.get(id);
        if (!call || call.answered) continue;
        call.answered = true;
        this.unansweredCalls--;
        messages.push({ role: 'tool', content: '', tool_call_id: id, name, success: false });
        messageCount++;
      }
    }
  }

  private changeModel({ id, modelId, multiModel }: ModelChange, messageIndex: number): void {
    const model = (this.multiModelByChange.get(id ?? '') ?? multiModel) ? MULTI_MODEL_ID : modelId;
    const { modelHistory } = this.result;
    if (model && model !== modelHistory.at(-1)?.modelId) modelHistory.push({ messageIndex, modelId: model });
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

const isToolCall = (block: unknown): block is ToolCallBlock =>
  isRecord(block) && block.type === 'toolCall' && typeof block.id === 'string' && typeof block.name === 'string';

function readBlocks(message: HarnessMessage): { text: string; thoughts: string[]; calls: ChatToolCall[] } {
  const texts: string[] = [];
  const thoughts: string[] = [];
  const calls: ChatToolCall[] = [];
  for (const block of message.content) {
    if (!isRecord(block)) continue;
    if (block.type === 'text' && typeof block.text === 'string') texts.push(block.text);
    else if (block.type === 'thinking' && typeof block.thinking === 'string') thoughts.push(block.thinking);
    else if (isToolCall(block)) calls.push({ id: block.id, name: block.name, args: isRecord(block.arguments) ? block.arguments : {} });
  }
  // Most messages have one text, which may be long: joining would copy it.
  return { text: texts.length === 1 ? texts[0]! : texts.join('\n'), thoughts, calls };
}

function parseFeedbackSummary(data: unknown): MessageFeedback | undefined {
  if (!isRecord(data)) return undefined;
  const { sentiment, reason } = data;
  if (sentiment !== 'positive' && sentiment !== 'negative') return undefined;
  return typeof reason === 'string' ? { sentiment, reason } : { sentiment };
}

function parseRoutingDecision(data: unknown): RoutingDecisionItem | undefined {
  if (!isRecord(data)) return undefined;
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
  if (!isRecord(data) || !Array.isArray(data.artifacts)) return [];
  return data.artifacts.flatMap((item: unknown): ArtifactItem[] => {
    if (!isRecord(item) || typeof item.path !== 'string' || !item.path) return [];
    const artifact = {
      uri: fileUriFromPath(item.path),
      name: asText(item.name) ?? basenamePath(item.path),
      mimeType: asText(item.mimeType),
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
  if (!isRecord(data) || typeof data.id !== 'string' || !data.id) return undefined;
  const type = asText(data.type);
  const status = asText(data.status) ?? '';
  const startedAt = epochMs(data.startedAt);
  const completedAt = epochMs(data.completedAt);
  return {
    id: data.id,
    type: type?.trim() ? type : 'Agent',
    description: asText(data.description) ?? '',
    status: Object.hasOwn(SUBAGENT_STATUSES, status) ? SUBAGENT_STATUSES[status]! : 'unknown',
    toolCallId: asText(data.toolCallId) || undefined,
    startedAt,
    completedAt,
    durationMs: startedAt === undefined || completedAt === undefined ? undefined : Math.max(0, completedAt - startedAt),
    abortReason: asText(data.abortReason),
    result: asText(data.result),
    sessionFile: asText(data.sessionFile ?? data.outputFile) || undefined,
  };
}

// ---- The failure of the last turn

/** How many lines a failure and the reply that it ended may lie apart. */
const MAX_PAIR_DISTANCE = 3;

/** What a line says of a failure: the final error of a reply, nothing, or that another turn begins here. */
type LineNote = string | undefined | typeof TURN_BOUNDARY;
const TURN_BOUNDARY = Symbol('turn boundary');

/** Watches the lines go by for the last failure that no prompt followed, and for the replies around it. */
class LastFailure {
  private recent: LineNote[] = [];
  private found: { event: HarnessLogEvent; before: LineNote[]; after: LineNote[] } | undefined;

  see(event: HarnessLogEvent): void {
    const isUser = event.type === 'message' && event.message?.role === 'user';
    const isFailure = event.customType === TURN_ERROR_CLASSIFICATION;
    const note = isUser || isFailure ? TURN_BOUNDARY : finalError(event);
    if (isUser) this.found = undefined;
    else if (isFailure) this.found = { event, before: [...this.recent], after: [] };
    else if (this.found && this.found.after.length < MAX_PAIR_DISTANCE) this.found.after.push(note);
    this.recent.push(note);
    if (this.recent.length > MAX_PAIR_DISTANCE) this.recent.shift();
  }

  turnError(): TurnError | undefined {
    if (!this.found || !isRecord(this.found.event.data)) return undefined;
    const { event, before, after } = this.found;
    const { reason, retryAtMs, rawMessage } = this.found.event.data;
    const ofThisTurn = before.slice(before.lastIndexOf(TURN_BOUNDARY) + 1).reverse();
    const paired = [...ofThisTurn, ...after].find((note) => typeof note === 'string');
    const message = paired ?? visibleRawMessage(rawMessage);
    if (!message) return undefined;
    const data = parseTurnErrorData({ kind: reason, retryAtMs });
    return {
      text: message,
      ...(data && data.kind !== 'auth' && { ...data, kind: data.kind }),
      occurredAt: event.timestamp,
    };
  }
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
      if (isRecord(error) && typeof error.message === 'string') return error.message;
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
