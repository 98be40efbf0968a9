// One prompt, from its storing to the end of its turn. It is stored before the harness is needed, so that no crash
// loses it, and taken out again when it does not get there.
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import { OptionRefusedError } from '@/main/sessionProvider/handler/sessionOptions';
import { isAuthRequiredError, STILL_WORKING } from '@/main/sessionProvider/turnErrors';
import { nextTurnSeq } from '@/main/sessionProvider/turnSequence';
import type { AcpRequestHandler, SessionState } from '@/main/sessionProvider/types';
import type { TurnSnapshot } from '@/main/sessions/sessionStore';
import { CHAT_DEFAULT_MODEL_ID, CODE_DEFAULT_MODEL_ID } from '@/shared/constants/models';
import type { MessageInput, SendContext, SendOutcome } from '@/shared/types/message';
import { getSessionModel, isRemoteSession, type Session } from '@/shared/types/session';
import type { MessageSenderDeps, SendFlowHost } from './collaborators';
import { buildAcpContentBlocks } from './contentBlocks';
import { hydrateMessageAttachments } from './messageAttachments';
import {
  getAndPersistSessionState,
  replaceRetiredModel,
  reportRefusal,
  sessionStartRequest,
  syncSessionConfig,
  type SessionConfig,
} from './sessionBinding';
import { takePromptBack } from './sessionCommits';
import type { PendingSend, StreamContext } from './streamContext';
import { runAgentStream } from './turnStream';

const log = createLogger('messageSender.sendFlow');

export interface Send {
  message: MessageInput;
  context: SendContext;
  sessionId: string;
  /** Finds a folder for a session that has none. Asked when the prompt is stored: it may take as long as a checkout. */
  resolveCwd(session: Session): Promise<string>;
}

/** Answers when the turn has ended and its messages are stored. */
export async function sendTurn(host: SendFlowHost, send: Send): Promise<SendOutcome> {
  const { sessionId } = send;
  const { deps, streamContexts, pendingSends, acceptedSendIds } = host;
  // Nothing may wait between this check and the mark, or two sends could both pass.
  if (streamContexts.has(sessionId) || pendingSends.has(sessionId) || host.isAgentRunActive(sessionId))
    return 'refused';
  let markEnded = () => {};
  const pending: PendingSend = {
    abort: new AbortController(),
    ended: new Promise((resolve) => (markEnded = resolve)),
    // What the page did not draw came from no composer.
    isComposerGone: send.message.echoUserMessage,
  };
  pendingSends.set(sessionId, pending);
  try {
    const record = await deps.sessionManager.getSession(sessionId);
    if (!record) {
      deps.webviewMessenger.error(sessionId, 'This conversation cannot be read from the disk, so nothing was sent.');
      return 'refused';
    }
    const outcome = await sendPrompt(host, send, pending, record);
    // Told when the prompt has been taken back and nothing is left to wait for: the page may send again at once.
    if (outcome === 'aborted') {
      deps.webviewMessenger.agentDone(sessionId, true);
      void deps.sessionStatusPolicy.turnAborted(sessionId);
    }
    return outcome;
  } finally {
    pendingSends.delete(sessionId);
    markEnded();
    if (acceptedSendIds.delete(sessionId)) await deps.sessionStatusPolicy.foregroundActivityEnded(sessionId);
  }
}

async function sendPrompt(host: SendFlowHost, send: Send, pending: PendingSend, record: Session): Promise<SendOutcome> {
  const { deps } = host;
  const { webviewMessenger, sessionStatusPolicy, sessionManager } = deps;
  const { message, context, sessionId } = send;
  const { signal } = pending.abort;
  /** Evaluated when it is needed: what the user chooses while the session starts wins. */
  const config = (): SessionConfig => ({
    permissionMode: pending.permissionMode ?? context.permissionMode,
    modelId: pending.modelId ?? getSessionModel(record) ?? context.modelId,
  });
  const snap = promptSnapshot(record, message);
  const baselineMessageCount = record.messages.length;
  let sent = false;
  try {
    // Before it is stored: a page that opens the session meanwhile would else get the prompt with the conversation and
    // once more as an event.
    if (message.echoUserMessage) webviewMessenger.userMessageSent(sessionId, message.text, message.attachments);
    await storePrompt(deps, record, snap, config());
    // A page that comes while the session starts finds the prompt in the conversation.
    sessionManager.setDraft(sessionId, '');

    const state = await unlessAborted(signal, bootstrapSendSession(deps, record, send, config, pending));
    if (!state && !signal.aborted) return 'refused';
    webviewMessenger.streamStart(sessionId);
    void sessionStatusPolicy.sendAccepted(sessionId);
    host.acceptedSendIds.add(sessionId);

    let sendable: MessageInput | undefined;
    if (state && !signal.aborted) {
      // A conversation that the harness has lost goes on in a new one, which would be named by this prompt.
      const isLost = record.acpSessionId !== undefined && record.acpSessionId !== state.acpSessionId;
      // So would one that the user renamed while it started.
      const title = sessionManager.findSessionMeta(sessionId)?.title ?? record.title;
      if (record.scheduledRun || isLost || title !== record.title) pushTitle(deps, { ...record, title });
      sendable = await resolveAttachments(deps, sessionId, message);
      if (!sendable) return 'unsendable';
      // Chosen too early to reach the harness by itself.
      try {
        if (pending.modelId || pending.permissionMode) await syncSessionConfig(deps, state, config());
      } catch (error) {
        reportFailedStart(deps, sessionId, error);
        void sessionStatusPolicy.turnErrored(sessionId);
        return 'refused';
      }
    }

    // From this look at the signal to the start of the turn nothing may wait: a later stop finds the turn.
    if (!state || !sendable || signal.aborted) return 'aborted';
    if (host.isAgentRunActive(sessionId)) {
      // The run has the session, and its end is the one that the page must hear.
      host.acceptedSendIds.delete(sessionId);
      // Found at work in its workspace, it has nobody yet who asks the user for it.
      if (isRemoteSession(record))
        deps.acpHandler.setRequestHandler(state.acpSessionId, requestHandler(host, sessionId));
      webviewMessenger.post({ type: 'notify', level: 'info', message: STILL_WORKING });
      return 'refused';
    }
    sent = true;
    const { turn, ended } = startTurn(host, sendable, state, snap, baselineMessageCount);
    pending.allowRestarts?.();
    sessionManager.notifySessionMetaChanged();
    await ended;
    return turn.authRequired || turn.undelivered ? 'refused' : 'delivered';
  } finally {
    pending.allowRestarts?.();
    if (!sent && !pending.isComposerGone && !isAppQuitting()) {
      await takePromptBack(
        sessionManager,
        { ...snap, lastUserPromptAt: record.lastUserPromptAt },
        baselineMessageCount,
      );
      sessionManager.notifySessionMetaChanged();
    }
  }
}

/** The step's result, or nothing as soon as the user stops the send; the step then ends unheard. */
function unlessAborted<T>(signal: AbortSignal, step: Promise<T>): Promise<T | undefined> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) resolve(undefined);
    signal.addEventListener('abort', () => resolve(undefined));
    step.then(resolve, reject);
  });
}

// ---- The stored prompt

function promptSnapshot(record: Session, { text, attachments }: MessageInput): TurnSnapshot {
  const { id, updatedAt, messages, environment, scheduledRun } = record;
  const now = new Date();
  return {
    id,
    environment,
    updatedAt,
    lastUserPromptAt: now.toISOString(),
    messages: [{ role: 'user', content: text, attachments, timestamp: now.getTime() }],
    // A run's own prompt is its first; what the user writes after it answers the run.
    ...(scheduledRun && { scheduledRun: { ...scheduledRun, replied: scheduledRun.replied || messages.length > 0 } }),
  };
}

/** Model and mode are stored by themselves, never with the turn: the user may change them while it runs. */
async function storePrompt(
  { sessionManager }: MessageSenderDeps,
  record: Session,
  snap: TurnSnapshot,
  { modelId, permissionMode }: SessionConfig,
): Promise<void> {
  const writes: Promise<unknown>[] = [];
  if (modelId && modelId !== getSessionModel(record)) writes.push(sessionManager.persistModel(record.id, modelId));
  if (permissionMode !== record.permissionMode)
    writes.push(sessionManager.persistPermissionMode(record.id, permissionMode));
  const baselineMessageCount = record.messages.length;
  writes.push(sessionManager.saveSnapshotPreservingStatus(snap, { touch: true, baselineMessageCount }));
  // On a full disk the prompt is sent all the same: the store keeps it and tells the user.
  await Promise.allSettled(writes);
}

// ---- Up to the harness

/** Nothing when the session could not be bound; the page knows why. */
async function bootstrapSendSession(
  deps: MessageSenderDeps,
  record: Session,
  { context, resolveCwd }: Send,
  config: () => SessionConfig,
  pending: PendingSend,
): Promise<SessionState | undefined> {
  const { acpHandler, mcpServersFor, systemPromptFor } = deps;
  const { signal } = pending.abort;
  try {
    const cwd = record.cwd?.trim() || (await resolveCwd(record));
    // The harness's log is found by this folder.
    if (cwd && !record.cwd?.trim()) await deps.sessionManager.persistCwd(record.id, cwd);
    const appendSystemPrompt = await systemPromptFor?.(record);
    await acpHandler.followConfig();
    if (signal.aborted) return undefined;
    if (!isRemoteSession(record)) pending.allowRestarts = acpHandler.holdRestarts();
    const request = {
      ...sessionStartRequest(record, cwd, mcpServersFor?.(record)),
      ...(appendSystemPrompt && { appendSystemPrompt }),
    };
    const binding = await getAndPersistSessionState(deps, request);
    if (!binding || signal.aborted) return undefined;
    if (binding.kind === 'remote') {
      reportRefusal(deps, record.id, binding.refusal);
      return undefined;
    }
    const { state } = binding;
    const { acpSessionId } = state;
    log.info({ sessionId: record.id, acpSessionId, cwd }, '[mcp-diag] send: message after session load/send');
    const builtIn = record.scope === 'chat' ? CHAT_DEFAULT_MODEL_ID : CODE_DEFAULT_MODEL_ID;
    const models = { wanted: config().modelId, fallbacks: [context.modelId, builtIn] };
    const replacement = await replaceRetiredModel(deps, record.id, state, models);
    pending.modelId ??= replacement;
    await syncSessionConfig(deps, state, config());
    return state;
  } catch (error) {
    if (signal.aborted) return undefined;
    // Told as an event too: the page that asked may be gone, and nobody waits for the answer to a queued prompt.
    reportFailedStart(deps, record.id, error);
    if (!isAuthRequiredError(error) && !(error instanceof OptionRefusedError)) throw error;
    return undefined;
  }
}

function reportFailedStart({ webviewMessenger }: MessageSenderDeps, sessionId: string, error: unknown): void {
  if (!isAuthRequiredError(error)) return webviewMessenger.error(sessionId, errorMessage(error));
  webviewMessenger.authRequired(sessionId);
  webviewMessenger.error(sessionId, 'Authentication required', errorMessage(error));
}

function pushTitle({ acpHandler }: MessageSenderDeps, { id, title, scheduledRun }: Session): void {
  const failure = `${scheduledRun ? 'scheduled run: ' : ''}title push to agent failed`;
  acpHandler.setSessionTitle(id, title).catch((error: unknown) => log.warn({ sessionId: id }, failure, error));
}

/** Nothing when something attached is gone; the page knows what. */
async function resolveAttachments(
  { readBlob, hasBacking, webviewMessenger, sessionStatusPolicy }: MessageSenderDeps,
  sessionId: string,
  message: MessageInput,
): Promise<MessageInput | undefined> {
  try {
    return await hydrateMessageAttachments(message, readBlob, hasBacking);
  } catch (error) {
    // Its words name the file.
    log.error({ sessionId }, 'send: attachment hydration failed');
    webviewMessenger.error(sessionId, errorMessage(error));
    void sessionStatusPolicy.turnErrored(sessionId);
    return undefined;
  }
}

/** Sends the prompt before it returns; `ended` completes with the turn. */
function startTurn(
  host: SendFlowHost,
  message: MessageInput,
  sessionState: SessionState,
  snap: TurnSnapshot,
  baselineMessageCount: number,
): { turn: StreamContext; ended: Promise<void> } {
  const { deps, streamContexts } = host;
  const { acpHandler } = deps;
  const { id } = snap;
  const turn: StreamContext = {
    id,
    acpSessionId: sessionState.acpSessionId,
    snap,
    baselineMessageCount,
    abortSignal: { aborted: false },
    pendingSegments: [],
    streamingText: '',
    steerPrompts: [],
    startedAt: nextTurnSeq(),
    authRequired: false,
    undelivered: false,
  };
  streamContexts.set(id, turn);
  const contentBlocks = buildAcpContentBlocks(message, acpHandler.agentSupportsImages(turn.acpSessionId));
  return { turn, ended: runAgentStream(host, turn, contentBlocks, requestHandler(host, id)) };
}

/** Asks the user what the agent may do. */
function requestHandler({ deps, pendingApprovals, shownApprovals }: SendFlowHost, id: string): AcpRequestHandler {
  const { acpHandler, webviewMessenger, sessionStatusPolicy } = deps;
  return acpHandler.createRequestHandler(pendingApprovals, ({ type, sessionId: _, ...request }) => {
    // Those that were cancelled leave here.
    for (const shown of shownApprovals.keys()) if (!pendingApprovals.has(shown)) shownApprovals.delete(shown);
    shownApprovals.set(request.approvalId, { type, sessionId: id, ...request });
    webviewMessenger.requestApproval(id, request);
    void sessionStatusPolicy.promptArrived(id);
  });
}
