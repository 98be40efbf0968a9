// Converts every notification of a connection to an agent into one callback, or drops it. Events of a running turn go
// to the callbacks that the stream router returns, all others to the connection's own.
// Each update has already been validated against the schema of its type (`readSessionNotification`). Text arrives token
// by token, sometimes thousands per second, so nothing on this path may log, copy or wait.
import type { PlanEntry, SessionConfigOption } from '@agentclientprotocol/sdk';
import { createLogger, isDebugLogging } from '@/main/core/logging';
import { canonicalizeArtifactUri, parseModelAttribution, type GeneratedArtifact } from '@/shared/acp/content';
import { SESSION_METADATA_UPDATES, SESSION_UPDATE, type SessionUpdateKind } from '@/shared/acp/protocol';
import type { SubagentAssociation } from '@/shared/acp/subagents';
import { GLOBAL_TODO_SCOPE_KIND, readTodoSnapshotFromResult } from '@/shared/tools/todos';
import { isTodoToolName } from '@/shared/tools/toolNames';
import type { AvailableCommand } from '@/shared/types/capabilities';
import type { TodoItem } from '@/shared/types/transcript';
import { basenamePath } from '@/shared/utils/attachments';
import { asText, isRecord } from '@/shared/utils/unknownValues';
import type { JsonRecord, SessionCallbacks, SessionNotification, StreamCallbacks, ToolCallParams } from '../types';
import { cancelSessionRequests, parentOf, type AcpClientDeps } from './pendingRequests';
import type { SubagentRegistry } from './subagentRegistry';
import { toolCallParams, toolCallUpdateParams } from './toolCallParams';

const log = createLogger('acp');

/** Takes a function, because building a log line for each update would cost more than handling the update. */
const debug = (line: () => string): void => {
  if (isDebugLogging()) log.debug(line());
};

export const isSessionMetadataUpdate = (kind: string): boolean =>
  SESSION_METADATA_UPDATES.includes(kind as SessionUpdateKind);

/** Assigns a subagent that was started by another subagent to the top-level session, so that its requests are shown. */
const announcedAtTop = (notification: SessionNotification, deps: AcpClientDeps): SessionNotification =>
  notification.update.sessionUpdate === SESSION_UPDATE.subagent
    ? { ...notification, sessionId: parentOf(deps, notification.sessionId) }
    : notification;

export function handleSessionUpdate(received: SessionNotification, deps: AcpClientDeps, source: AbortSignal): void {
  const notification = announcedAtTop(received, deps);
  if (deps.subagentReplay.capture(notification)) return;
  const { sessionId, update } = notification;
  const { subagents, streamRouter } = deps;
  const isChild = subagents.getParentSessionId(sessionId) !== undefined;
  const isKnownParentSession = (id: string): boolean =>
    deps.requestHandlersBySession.has(id) || streamRouter.hasActiveRouting(id) || subagents.hasParentSession(id);
  const wasKnownParent = update.sessionUpdate === SESSION_UPDATE.subagent && isKnownParentSession(sessionId);

  dispatchSessionUpdate(notification, {
    callbacks: deps.callbacks,
    streamCallbacks: isChild ? undefined : streamRouter.lookup(sessionId),
    subagents,
    isKnownParentSession,
    source,
  });

  if (
    wasKnownParent &&
    isRecord(update.state) &&
    update.state.state === 'idle' &&
    update.state.stopReason === 'cancelled'
  ) {
    const childId = update.sessionId as string;
    if (subagents.getParentSessionId(childId) === sessionId) cancelSessionRequests(deps, sessionId, childId);
  }
}

interface DispatchTargets {
  callbacks: SessionCallbacks;
  streamCallbacks: StreamCallbacks | undefined;
  subagents: SubagentRegistry;
  isKnownParentSession(sessionId: string): boolean;
  source: AbortSignal;
}

export function dispatchSessionUpdate(notification: SessionNotification, targets: DispatchTargets): void {
  const { callbacks, subagents, source } = targets;
  const { sessionId, update } = notification;

  if (update.sessionUpdate === SESSION_UPDATE.subagent) {
    announceSubagent(sessionId, update, targets);
    return;
  }
  // Usually there are no subagents, and none of this applies.
  if (subagents.hasRegistrations) {
    if (subagents.isParentDirectedMessage(notification)) {
      callbacks.onSubagentNotification(sessionId, notification, source);
      return;
    }
    const parentSessionId = subagents.getParentSessionId(sessionId);
    if (parentSessionId !== undefined) {
      callbacks.onSubagentNotification(parentSessionId, notification, source);
      return;
    }
    if (!isSessionMetadataUpdate(update.sessionUpdate) && !targets.isKnownParentSession(sessionId)) {
      log.warn('dropping session update before a subagent announcement');
      return;
    }
  }
  handleByKind(sessionId, update, callbacks, targets.streamCallbacks ?? {});
}

function announceSubagent(parentSessionId: string, update: JsonRecord, targets: DispatchTargets): void {
  const { callbacks, subagents, source } = targets;
  const { sessionUpdate: _kind, ...association } = update;
  if (typeof association.sessionId !== 'string') return;
  const child = association as SubagentAssociation;
  const result = subagents.announce(parentSessionId, child);
  if (result === 'conflict') log.warn(`subagent_update: refusing to reparent child ${child.sessionId}`);
  else if (result === 'duplicate') debug(() => `subagent_update: duplicate child ${child.sessionId}`);
  else callbacks.onSubagentUpdate(parentSessionId, child, source);
}

function handleByKind(
  sessionId: string,
  update: JsonRecord,
  callbacks: SessionCallbacks,
  stream: StreamCallbacks,
): void {
  switch (update.sessionUpdate as SessionUpdateKind) {
    case SESSION_UPDATE.agentMessageChunk:
      handleAgentMessage(update, stream);
      return;
    case SESSION_UPDATE.agentThoughtChunk: {
      const text = readText(update);
      const messageId = text && readMessageId(update);
      if (messageId) stream.onThinkToken?.(text, messageId);
      return;
    }
    case SESSION_UPDATE.userMessageChunk: {
      const text = readText(update);
      if (text) stream.onUserToken?.(text, asText(update.messageId));
      return;
    }
    case SESSION_UPDATE.toolCall: {
      const toolCallId = String(update.toolCallId);
      const params = toolCallParams(update);
      const status = params.status ? ` ${params.status}` : '';
      log.info(`tool_call: ${params.name}${status} (id=${toolCallId}, kind=${String(update.kind)})`);
      stream.onToolCall?.(toolCallId, params);
      return;
    }
    case SESSION_UPDATE.toolCallUpdate:
      deliverToolCallUpdate(sessionId, String(update.toolCallId), toolCallUpdateParams(update), stream);
      return;
    case SESSION_UPDATE.plan:
      if (!Array.isArray(update.entries)) return;
      log.info(`plan: ${update.entries.length} entries`);
      stream.onPlan?.(update.entries as PlanEntry[]);
      return;
    case SESSION_UPDATE.sessionInfo: {
      const title = typeof update.title === 'string' ? update.title.trim() : '';
      if (!title) return;
      // Log only the length: logs are part of bug reports, and a title may repeat the first prompt.
      log.info(`session_info_update: title of ${title.length} characters`);
      callbacks.onSessionTitle(sessionId, title);
      return;
    }
    case SESSION_UPDATE.availableCommands: {
      if (!Array.isArray(update.availableCommands)) return;
      const commands = update.availableCommands as AvailableCommand[];
      log.info(`available_commands_update: ${listField(commands, 'name')}`);
      callbacks.onAvailableCommands(sessionId, commands);
      return;
    }
    case SESSION_UPDATE.configOption: {
      if (!Array.isArray(update.configOptions)) return;
      const options = update.configOptions as SessionConfigOption[];
      log.info(`config_option_update: ${listField(options, 'id')}`);
      callbacks.onConfigOptionUpdate(sessionId, options);
      return;
    }
    case SESSION_UPDATE.usage:
      log.info(`usage_update: used=${String(update.used)} size=${String(update.size)}`);
      callbacks.onUsageUpdate(sessionId, { used: update.used as number, size: update.size as number });
      return;
    // `dispatchSessionUpdate` has already handled these.
    case SESSION_UPDATE.subagent:
    case SESSION_UPDATE.sessionMessage:
  }
}

const listField = (items: unknown[], field: string): string =>
  items.map((item) => (isRecord(item) ? item[field] : '?')).join(', ');

function handleAgentMessage(update: JsonRecord, stream: StreamCallbacks): void {
  if (isRecord(update.content) && update.content.type === 'resource_link') {
    const artifact = readArtifact(update.content);
    debug(() => `agent_message_chunk: resource_link ${artifact.mimeType}`);
    stream.onArtifact?.(artifact, asText(update.messageId));
    return;
  }
  const text = readText(update);
  const messageId = text && readMessageId(update);
  if (messageId) stream.onToken?.(text, messageId, update._meta ? parseModelAttribution(update._meta) : undefined);
}

/** Returns the chunk's text, or an empty string for other types of content. */
export function readText({ sessionUpdate, content }: JsonRecord): string {
  const { type, text } = (content ?? {}) as JsonRecord;
  if (type !== 'text' || typeof text !== 'string') return '';
  if (text) debug(() => `${String(sessionUpdate)}: chars=${text.length}`);
  return text;
}

function readMessageId({ sessionUpdate, messageId }: JsonRecord): string | undefined {
  if (typeof messageId === 'string' && messageId) return messageId;
  log.error(`${String(sessionUpdate)} without messageId — chunk dropped`);
  return undefined;
}

function readArtifact({ uri, name, title, mimeType, size }: JsonRecord): GeneratedArtifact {
  return {
    uri: canonicalizeArtifactUri(String(uri)),
    name: asText(name) ?? basenamePath(String(uri)),
    ...(typeof title === 'string' && { title }),
    ...(typeof mimeType === 'string' && { mimeType }),
    ...(typeof size === 'number' && { size }),
  };
}

// ---- Pending tool-call updates

export const PENDING_THROTTLE_MS = 500;

interface ThrottleEntry {
  held: ToolCallParams | undefined;
  timer: NodeJS.Timeout;
}

/** Shared by all connections, because the key includes the session's id. */
const pendingUpdateTimers = new Map<string, ThrottleEntry>();

/**
 * Throttles the frequent updates of a tool call that is still being written: the first in each time window is sent
 * immediately, and the latest at the end of the window. Any other status ends the window and drops the held update.
 */
function deliverToolCallUpdate(
  sessionId: string,
  toolCallId: string,
  params: ToolCallParams,
  stream: StreamCallbacks,
): void {
  const key = `${sessionId}:${toolCallId}`;
  const entry = pendingUpdateTimers.get(key);
  if (params.status === 'pending') {
    if (entry) {
      entry.held = params;
      return;
    }
    const endWindow = (): void => {
      const held = pendingUpdateTimers.get(key)?.held;
      pendingUpdateTimers.delete(key);
      if (!held) return;
      debug(() => `tool_call_update: pending (trailing) (id=${toolCallId})`);
      stream.onToolCallUpdate?.(toolCallId, held);
    };
    pendingUpdateTimers.set(key, { held: undefined, timer: setTimeout(endWindow, PENDING_THROTTLE_MS) });
  } else if (entry) {
    clearTimeout(entry.timer);
    pendingUpdateTimers.delete(key);
  }
  debug(() => `tool_call_update: ${params.status} (id=${toolCallId})`);
  stream.onToolCallUpdate?.(toolCallId, params);
}

/** Drops the held updates of a turn that has ended. Delivered now, they would start a new one. */
export function dropHeldUpdates(sessionId: string): void {
  for (const [key, { timer }] of pendingUpdateTimers) {
    if (!key.startsWith(`${sessionId}:`)) continue;
    clearTimeout(timer);
    pendingUpdateTimers.delete(key);
  }
}

// ---- Todo lists and vendor notifications

/** Reports the todo list that a completed todo tool call returned. It replaces the session's whole list. */
export function ingestTodoCall(
  emit: (acpSessionId: string, todos: TodoItem[]) => void,
  acpSessionId: string,
  toolName: string,
  rawOutput: unknown,
): void {
  if (!isTodoToolName(toolName) || isErrorResult(rawOutput)) return;
  const snapshot = readTodoSnapshotFromResult(rawOutput);
  if (snapshot?.scopeKind === GLOBAL_TODO_SCOPE_KIND) emit(acpSessionId, snapshot.todos);
}

const isErrorResult = (rawOutput: unknown): boolean =>
  isRecord(rawOutput) &&
  (rawOutput.isError === true || (isRecord(rawOutput.details) && rawOutput.details.isError === true));

export function handleExtNotification(method: string, rawParams: unknown, deps: AcpClientDeps): void {
  const params = isRecord(rawParams) ? rawParams : {};
  if (typeof params.sessionId !== 'string') return;
  deps.callbacks.onExtNotification(parentOf(deps, params.sessionId), method, params);
}
