// Reads what an agent streams in a turn, with or without a prompt, and passes it to the page immediately. The cost of
// each token is independent of the length of the reply.
import { createLogger } from '@/main/core/logging';
import type { StreamCallbacks, ToolCallParams } from '@/main/sessionProvider/types';
import type { ModelAttribution } from '@/shared/acp/content';
import { readModels } from '@/shared/acp/configOptions';
import { isSettled } from '@/shared/acp/protocol';
import { isModelChoice, isTodoToolName } from '@/shared/tools/toolNames';
import { mergeToolCall } from '@/shared/types/toolCall';
import type { MessageSenderDeps } from './collaborators';
import type { Steers } from './steers';
import type { ToolSegment } from './streamContext';

const log = createLogger('messageSender.modeling');

export type StreamReaderDeps = Pick<
  MessageSenderDeps,
  'acpHandler' | 'sessionStore' | 'sessionStatusPolicy' | 'pageMessenger'
> & { steers: Steers };

/** Collects what the agent has done, in the order in which it arrives. */
export interface StreamStore {
  /**
   * Only for unprompted turns, because they begin with their first output. Called before any work of the agent is
   * processed. Returns false if the work belongs to a turn that has ended. `isNew` is false for updates of earlier calls;
   * without a running turn, these always belong to an ended one.
   */
  beginRun?(isNew: boolean): boolean;
  addText(text: string, messageId: string, attribution?: ModelAttribution): void;
  /** Adds a tool call or a thought. The reader keeps changing the object until the work has ended. */
  addWork?(work: ToolSegment): void;
  /** The agent switches to another model: everything so far must be stored under the previous one. */
  modelChanges?(): void;
}

export interface StreamReader {
  callbacks: Required<Omit<StreamCallbacks, 'onPlan' | 'onDone' | 'onError' | 'onAuthRequired'>>;
  /** Returns the tool calls so far. */
  calls(): ToolSegment[];
  /** The turn is over; what comes next belongs to another one. */
  end(): void;
}

export function readStream(
  deps: StreamReaderDeps,
  { sessionId, acpSessionId }: { sessionId: string; acpSessionId: string },
  store: StreamStore,
): StreamReader {
  const { acpHandler, sessionStore, sessionStatusPolicy, steers, pageMessenger } = deps;
  const calls = new Map<string, ToolSegment>();
  /** Tool calls that the page doesn't show; their updates are ignored too. */
  const unshownCalls = new Set<string>();
  const thoughts = new Map<string, ToolSegment>();
  let openThought: ToolSegment | undefined;
  let isOver = false;

  /**
   * Returns false if the turn is over. Late text is still shown, but not late thoughts and tool calls, because
   * nothing would report their end.
   */
  const acceptsWork = store.beginRun ?? (() => !isOver);

  function beginWork(fields: Pick<ToolSegment, 'id' | 'name' | 'success'>): ToolSegment {
    const work: ToolSegment = { type: 'tool', args: {}, startedAt: Date.now(), ...fields };
    store.addWork?.(work);
    return work;
  }

  function endWork(work: ToolSegment, success: boolean): void {
    work.endedAt = Date.now();
    work.durationMs = work.endedAt - work.startedAt;
    work.success = success;
  }

  function endThought(): void {
    if (!openThought) return;
    endWork(openThought, true);
    const { id: messageId, durationMs } = openThought;
    pageMessenger.post({ type: 'thinkDone', sessionId, messageId, durationMs });
    openThought = undefined;
  }

  /**
   * Returns `undefined` for calls that aren't shown as work: the agent's choice of a model, and thoughts, which are
   * streamed separately.
   */
  function beginCall(id: string, { name = 'other', args = {} }: ToolCallParams): ToolSegment | undefined {
    endThought();
    const isChoice = isModelChoice(name, args);
    if (isChoice) changeModel(args.model);
    if (isChoice || name === 'think') {
      unshownCalls.add(id);
      return undefined;
    }
    const call = beginWork({ id, name: 'other' });
    calls.set(id, call);
    return call;
  }

  function takeCall(id: string, params: ToolCallParams, isAnnounced: boolean): void {
    const known = calls.get(id);
    const { status, handoff } = params;
    const taskUpdated = () => void sessionStatusPolicy.backgroundTaskUpdated(sessionId, id, status, handoff);
    // Only turns show which background commands a call is waiting for.
    const details = { ...params, toolCallId: id, ...(store.beginRun && { backgroundWaitCommands: undefined }) };
    if (!known && !isAnnounced && sessionStatusPolicy.hasBackgroundTask(sessionId, id)) {
      // An earlier turn handed this call off to the background, so its updates must not begin a new turn.
      taskUpdated();
      pageMessenger.toolCallUpdate(sessionId, details);
      return;
    }
    if (!acceptsWork(isAnnounced) || (!isAnnounced && unshownCalls.has(id))) return;
    // An agent may announce a running call again, and reuse the id once the call has ended.
    const isNew = !known || (isAnnounced && known.success !== undefined);
    const call = isNew ? beginCall(id, params) : known;
    if (!call) return;
    Object.assign(call, mergeToolCall(call, params));
    taskUpdated();
    const { name, args } = call;
    if (isNew || isAnnounced)
      pageMessenger.toolCall(sessionId, { ...details, name, args, status: isSettled(status) ? undefined : status });
    if (isSettled(status)) {
      const success = status === 'completed';
      endWork(call, success);
      const { diffs, durationMs } = call;
      const ended = { ...details, name, diffs, durationMs };
      if (store.beginRun) pageMessenger.toolCallUpdate(sessionId, ended);
      else pageMessenger.toolCallResult(sessionId, { ...ended, success });
      if (success && isTodoToolName(name)) acpHandler.ingestTodoToolCall(acpSessionId, name, params.rawOutput);
    } else if (!isAnnounced || params.diffs) {
      pageMessenger.toolCallUpdate(sessionId, details);
    }
  }

  /** The agent has switched its own model, so only the session has to be updated. */
  function changeModel(modelId: string): void {
    const state = acpHandler.getSessionState(acpSessionId);
    if (!state) return;
    if (state.modelId === modelId) {
      log.warn({ sessionId, modelId }, 'the agent switched to the model that it already uses');
      return;
    }
    if (!readModels(state.configOptions)?.some((model) => model.modelId === modelId)) {
      log.warn({ sessionId, modelId }, 'ignored: the agent switched to a model that its session does not offer');
      return;
    }
    state.modelId = modelId;
    const prompt = sessionStore.promptSettings.get(sessionId);
    if (prompt) prompt.modelId = modelId;
    store.modelChanges?.();
    // The earlier thoughts are stored now, so a thought that continues becomes a new entry.
    thoughts.clear();
    sessionStore
      .addModelHistoryEntry(sessionId, modelId)
      .catch((error: unknown) => log.error({ sessionId }, 'the model could not be stored', error));
    pageMessenger.post({ type: 'modelChanged', sessionId, modelId });
  }

  return {
    callbacks: {
      onUserToken: (text) => steers.echoed(sessionId, text),
      onToken(text, messageId, attribution) {
        acceptsWork(true);
        endThought();
        store.addText(text, messageId, attribution);
        // An undefined field would make each of these many messages slower.
        pageMessenger.post({
          type: 'streamToken',
          sessionId,
          messageId,
          token: text,
          ...(attribution && { attribution }),
        });
      },
      onThinkToken(text, messageId) {
        if (!acceptsWork(true)) return;
        if (!openThought) {
          openThought = thoughts.get(messageId) ?? beginWork({ id: messageId, name: 'think', success: true });
          openThought.startedAt = Date.now();
          thoughts.set(messageId, openThought);
        }
        openThought.content = (openThought.content ?? '') + text;
        pageMessenger.post({ type: 'thinkToken', sessionId, messageId: openThought.id, token: text });
      },
      onArtifact(artifact, messageId) {
        acceptsWork(true);
        pageMessenger.post({ type: 'artifact', sessionId, artifact, messageId });
      },
      onToolCall: (id, params) => takeCall(id, params, true),
      onToolCallUpdate: (id, params) => takeCall(id, params, false),
    },
    calls: () => [...calls.values()],
    end() {
      isOver = true;
      endThought();
      for (const known of [calls, thoughts, unshownCalls]) known.clear();
    },
  };
}
