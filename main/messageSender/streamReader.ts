// Reads what an agent streams: in the turn of a prompt, and in the work that it begins by itself. The page is told of
// everything at once. The cost of a word does not depend on the length of the reply.
import { createLogger } from '@/main/core/logging';
import type { StreamCallbacks, ToolCallParams } from '@/main/sessionProvider/types';
import type { ModelAttribution } from '@/shared/acp/content';
import { readModels } from '@/shared/acp/configOptions';
import { isSettled } from '@/shared/acp/protocol';
import { isModelChoice, isTodoToolName } from '@/shared/tools/toolNames';
import { mergeToolCall } from '@/shared/types/toolCall';
import type { MessageSenderDeps } from './collaborators';
import type { SteerEchoes } from './steerEchoes';
import type { ToolSegment } from './streamContext';

const log = createLogger('messageSender.modeling');

export type StreamReaderDeps = Pick<
  MessageSenderDeps,
  'acpHandler' | 'sessionManager' | 'sessionStatusPolicy' | 'webviewMessenger'
> & { steerEchoes: SteerEchoes };

/** A turn stores what is read, and a run of the agent's own begins with the first thing that is read. */
export interface StreamHooks {
  /**
   * Called before anything that the agent does. False if that belongs to a run that is over. An update of an earlier call
   * (`isNew` is false) always does while no run is active.
   */
  beginRun?(isNew: boolean): boolean;
  store?: StreamStore;
}

/** Takes what is to be stored, in the order in which it comes. */
export interface StreamStore {
  addText(text: string, messageId: string, attribution?: ModelAttribution): void;
  /** A tool call or a thought. The reader goes on writing to it until it has ended. */
  addWork(work: ToolSegment): void;
  /** The agent goes on with another model: what it has done so far comes before that. */
  modelChanges(): void;
}

export interface StreamReader {
  callbacks: Required<
    Pick<StreamCallbacks, 'onUserToken' | 'onToken' | 'onThinkToken' | 'onArtifact' | 'onToolCall' | 'onToolCallUpdate'>
  >;
  /** The tool calls so far. */
  calls(): ToolSegment[];
  /** The turn or run is over. What comes next belongs to another one. */
  end(): void;
}

export function readStream(
  deps: StreamReaderDeps,
  { sessionId, acpSessionId }: { sessionId: string; acpSessionId: string },
  { beginRun, store }: StreamHooks,
): StreamReader {
  const { acpHandler, sessionManager, sessionStatusPolicy, steerEchoes, webviewMessenger } = deps;
  const calls = new Map<string, ToolSegment>();
  /** Calls that are not shown, and neither are their updates. */
  const unshownCalls = new Set<string>();
  const thoughts = new Map<string, ToolSegment>();
  let openThought: ToolSegment | undefined;
  let isOver = false;

  /**
   * False when the turn or run is over. Its last words are still shown, but no more of its thoughts and tool calls: nobody
   * would tell how they end.
   */
  const takesWork = beginRun ?? (() => !isOver);

  function beginWork(fields: Pick<ToolSegment, 'id' | 'name' | 'success'>): ToolSegment {
    const work: ToolSegment = { type: 'tool', args: {}, startedAt: Date.now(), ...fields };
    store?.addWork(work);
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
    webviewMessenger.thinkDone(sessionId, openThought.id, openThought.durationMs);
    openThought = undefined;
  }

  /** Nothing for calls that are no work of the agent: its choice of a model, and thoughts, which stream by themselves. */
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
    // Only a turn tells which background commands a call waits for.
    const told = { ...params, toolCallId: id, ...(!store && { backgroundWaitCommands: undefined }) };
    if (!known && !isAnnounced && sessionStatusPolicy.hasBackgroundTask(sessionId, id)) {
      // An earlier turn has handed it off. That it ends does not mean that the agent goes on.
      taskUpdated();
      webviewMessenger.toolCallUpdate(sessionId, told);
      return;
    }
    if (!takesWork(isAnnounced) || (!isAnnounced && unshownCalls.has(id))) return;
    // An agent may announce a call again while it runs, and use its id for another one after that.
    const isNew = !known || (isAnnounced && known.success !== undefined);
    const call = isNew ? beginCall(id, params) : known;
    if (!call) return;
    Object.assign(call, mergeToolCall(call, params));
    taskUpdated();
    const { name, args } = call;
    if (isNew || isAnnounced)
      webviewMessenger.toolCall(sessionId, { ...told, name, args, status: isSettled(status) ? undefined : status });
    if (isSettled(status)) {
      const success = status === 'completed';
      endWork(call, success);
      const { diffs, durationMs } = call;
      const ended = { ...told, name, diffs, durationMs };
      if (store) webviewMessenger.toolCallResult(sessionId, { ...ended, success });
      else webviewMessenger.toolCallUpdate(sessionId, ended);
      if (success && isTodoToolName(name)) acpHandler.ingestTodoToolCall(acpSessionId, name, params.rawOutput);
    } else if (!isAnnounced || params.diffs) {
      webviewMessenger.toolCallUpdate(sessionId, told);
    }
  }

  /** The agent has switched its own model: the session keeps it, and the harness need not be told. */
  function changeModel(modelId: string): void {
    const state = acpHandler.getSessionState(acpSessionId);
    if (!state) return;
    if (state.modelId === modelId) {
      log.warn({ sessionId, modelId }, 'the agent switched to the model that it has already');
      return;
    }
    if (!readModels(state.configOptions)?.some((model) => model.modelId === modelId)) {
      log.warn({ sessionId, modelId }, 'ignored: the agent switched to a model that its session does not offer');
      return;
    }
    state.modelId = modelId;
    store?.modelChanges();
    // The store has them now; a thought that goes on is kept as a new one.
    thoughts.clear();
    sessionManager
      .persistModel(sessionId, modelId)
      .catch((error: unknown) => log.error({ sessionId }, 'the model could not be stored', error));
    webviewMessenger.modelChanged(sessionId, modelId);
  }

  return {
    callbacks: {
      onUserToken(text) {
        steerEchoes.echoed(sessionId, text);
        webviewMessenger.steerAcknowledged(sessionId, text);
      },
      onToken(text, messageId, attribution) {
        takesWork(true);
        endThought();
        store?.addText(text, messageId, attribution);
        webviewMessenger.streamToken(sessionId, messageId, text, attribution);
      },
      onThinkToken(text, messageId) {
        if (!takesWork(true)) return;
        if (!openThought) {
          openThought = thoughts.get(messageId) ?? beginWork({ id: messageId, name: 'think', success: true });
          openThought.startedAt = Date.now();
          thoughts.set(messageId, openThought);
        }
        openThought.content = (openThought.content ?? '') + text;
        webviewMessenger.thinkToken(sessionId, openThought.id, text);
      },
      onArtifact(artifact, messageId) {
        takesWork(true);
        webviewMessenger.artifact(sessionId, artifact, messageId);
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
