// Turns the text of an agent's session log into a clean, ordered conversation, and reads what else the log says about
// the session. Another program writes the log: ids repeat, results are missing, and ratings and subagent states come
// later.
import { canonicalModelRef, MULTI_MODEL_ID } from '@/shared/constants/models';
import * as logged from '@/shared/acp/sessionLog';
import { GLOBAL_TODO_SCOPE_KIND, readTodoSnapshot } from '@/shared/tools/todos';
import { withoutThoughtHeading } from '@/shared/tools/toolContent';
import { isTodoToolName } from '@/shared/tools/toolNames';
import { isPermissionMode, type ModelHistoryEntry, type PermissionMode } from '@/shared/types/session';
import type {
  AssistantChatMessage,
  ChatEntry,
  ChatToolCall,
  SubagentItem,
  SubagentRecord,
  TodoItem,
  ToolChatMessage,
} from '@/shared/types/transcript';
import type { TurnError } from '@/shared/types/turnError';
import { compactionMarkerId } from '@/shared/utils/sessions';
import { bareToolCallId } from '@/shared/utils/toolCallIds';
import { isRecord } from '@/shared/utils/unknownValues';
import { parseEvent, type HarnessLogEvent, type HarnessMessage } from './harnessLog';
import { LastFailure } from './logFailure';
import {
  isHandoff,
  parseFeedbackSummary,
  parseGeneratedArtifacts,
  parseRoutingDecision,
  parseSubagentRecord,
  readBlocks,
} from './logRecords';
import { LoggedToolCalls } from './logToolCalls';

export type CustomType = (typeof logged)[keyof typeof logged];

export interface BackgroundSettle {
  isError: boolean;
}

/** Every reader of the same log shares this object, so it must not be changed. */
export interface ParsedSession {
  messages: ChatEntry[];
  modelHistory: ModelHistoryEntry[];
  permissionMode?: PermissionMode;
  /** When the log last recorded each choice, in epoch milliseconds. */
  chosenAt: { model?: number; permissionMode?: number };
  /** Keyed by the tool-call ids in `messages`. */
  toolCallDurations: Map<string, number>;
  /** The session-wide list after the last successful todo call. */
  todos?: TodoItem[];
  /** The failure that ended the last turn, if no prompt followed it. */
  turnError?: TurnError;
  /** The background commands that have finished, keyed by the tool-call ids in `messages`. */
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

const messageTime = (event: HarnessLogEvent): number => event.message?.timestamp ?? event.time;

/** The id of a thought, made from the reply's id and the thought's index in the reply. */
export const thoughtId = (replyId: string, index: number): string => `think-${replyId}-${index}`;

export function parseSessionJsonl(log: string): ParsedSession {
  const parser = new SessionLogParser();
  for (const line of log.split('\n')) parser.add(line);
  return parser.finish();
}

/** A placeholder among the messages, until their final positions are known. */
interface ModelChange {
  role: 'model-change';
  id?: string;
  /** Ignored if several models shared the session. */
  modelId?: string;
  multiModel: boolean;
}

/**
 * Builds a conversation from the lines of its log, one by one, so that only the conversation has to stay in memory. The
 * order of the lines counts, not their times: the computer's clock may have been put back in between.
 */
export class SessionLogParser {
  private readonly result = emptyParsedSession();
  private readonly entries: (ChatEntry | ModelChange)[] = [];
  private readonly failure = new LastFailure();
  private readonly calls = new LoggedToolCalls();
  /** Corrects the ids of entries that come before the call they belong to, once all calls are known. */
  private readonly lateRepairs: (() => void)[] = [];

  private readonly subagents = new Map<string, SubagentItem>();
  /** The reply that the next rating applies to. */
  private ratingTarget: AssistantChatMessage | undefined;
  private multiModel = false;
  private readonly multiModelByChange = new Map<string, boolean>();

  /** Ignores a line that can't be read. */
  add(line: string): void {
    const trimmed = line.trim();
    const event = trimmed ? parseEvent(trimmed) : null;
    if (event) this.addEvent(event);
  }

  private addEvent(event: HarnessLogEvent): void {
    const { result } = this;
    this.failure.add(event);
    this.calls.addLine(event);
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
    this.calls.measureThinking();
    result.toolCallDurations = this.calls.durations;
    result.turnError = this.failure.turnError();
    result.todos = extractTodos(result.messages);
    result.updatedAt ??= result.createdAt;
    return result;
  }

  private addMessage(event: HarnessLogEvent): void {
    const { message } = event;
    if (message?.role === 'user') {
      const content = readBlocks(message).text;
      this.entries.push({ role: 'user', content, messageId: event.id, timestamp: messageTime(event) });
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
        content: withoutThoughtHeading(thought),
        tool_call_id: id,
        name: 'think',
        success: true,
        timestamp,
      });
      return { id, name: 'think', args: {} };
    });
    this.calls.addReply(event.id, timestamp, calls, thinkCalls);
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

  private addToolResult(event: HarnessLogEvent, message: HarnessMessage): void {
    const loggedId = message.toolCallId ?? '';
    const id = this.calls.idFor(event, loggedId);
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
    if (id !== undefined) {
      this.calls.answer(id, timestamp, isHandoff(output));
    } else {
      this.lateRepairs.push(() => {
        output.tool_call_id = this.calls.idFor(event, loggedId) ?? loggedId;
        this.calls.answer(output.tool_call_id, timestamp, isHandoff(output));
      });
    }
  }

  private readCustom(event: HarnessLogEvent): void {
    const { customType, data } = event;
    switch (customType as CustomType) {
      case logged.MULTI_MODEL_ENABLED:
        this.multiModel = data === true;
        if (event.parentId) this.multiModelByChange.set(event.parentId, this.multiModel);
        break;
      case logged.PERMISSION_MODE_RECORD:
        if (!isRecord(data) || !isPermissionMode(data.mode)) break;
        this.result.permissionMode = data.mode;
        this.result.chosenAt.permissionMode = event.time;
        break;
      case logged.FEEDBACK_SUMMARY: {
        const feedback = parseFeedbackSummary(data);
        if (feedback && this.ratingTarget) this.ratingTarget.feedback ??= feedback;
        break;
      }
      case logged.ROUTED_MODEL_RESOLUTION: {
        const decision = parseRoutingDecision(data);
        if (decision) this.entries.push(decision);
        break;
      }
      case logged.VEXEL_ARTIFACTS:
        this.entries.push(...parseGeneratedArtifacts(data));
        break;
      case logged.SUBAGENT_RECORD_TYPE:
        this.addSubagent(event, parseSubagentRecord(data));
        break;
      case logged.BASH_BACKGROUND_SETTLE:
        if (isRecord(data) && typeof data.toolCallId === 'string' && data.toolCallId) {
          const id = this.calls.endInBackground(data.toolCallId);
          this.result.backgroundSettles.set(id, { isError: data.isError === true });
        }
        break;
      // `LastFailure` and the search read these.
      case logged.TURN_ERROR_CLASSIFICATION:
      case logged.VEXEL_SUBAGENT_SESSION_EVENT:
    }
  }

  /** A subagent has a single entry, at the place where it started, which shows its latest state. */
  private addSubagent(event: HarnessLogEvent, subagent: SubagentRecord | undefined): void {
    if (!subagent) return;
    const { toolCallId } = subagent;
    const known = this.subagents.get(subagent.id);
    const runningFor = known?.subagent.status === 'running' ? (known.subagent.toolCallId ?? '') : '';
    if (toolCallId && bareToolCallId(runningFor) === toolCallId) {
      // It may end in the background, after other calls with the same id.
      subagent.toolCallId = runningFor;
    } else if (toolCallId) {
      const point = () => (subagent.toolCallId = this.calls.idFor(event, toolCallId) ?? toolCallId);
      if (point() === toolCallId) this.lateRepairs.push(point);
    }
    if (known) {
      known.subagent = subagent;
      return;
    }
    const item: SubagentItem = { type: 'subagent', role: 'subagent', content: null, subagent };
    this.subagents.set(subagent.id, item);
    this.entries.push(item);
  }

  /**
   * Adds a failed result to each call without one, because it would otherwise look as if it were still running. Also
   * collects the model changes.
   */
  private placeMessages(): void {
    const { messages } = this.result;
    /** Counts only chat messages, not other entries. */
    let messageCount = 0;
    for (const entry of this.entries) {
      if (entry.role === 'model-change') {
        this.changeModel(entry, messageCount);
        continue;
      }
      messages.push(entry);
      if (!('type' in entry)) messageCount++;
      if (entry.role !== 'assistant') continue;
      for (const { id, name } of this.calls.takeUnanswered(entry.tool_calls)) {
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
}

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
