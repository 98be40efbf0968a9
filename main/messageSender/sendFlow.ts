// Sends one prompt, from starting its agent to the end of its turn. The prompt is stored in its session just before the
// agent receives it. Until then, `UnsentPrompts` keeps it.
import { randomUUID } from 'node:crypto';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isAppQuitting } from '@/main/core/quitting';
import { OptionRefusedError } from '@/main/sessionProvider/handler/sessionOptions';
import { isAuthRequiredError, STILL_WORKING } from '@/main/sessionProvider/turnErrors';
import type { AcpRequestHandler, SessionState } from '@/main/sessionProvider/types';
import { hasChosenTitle } from '@/main/sessions/sessionRecord';
import type { TurnSnapshot } from '@/main/sessions/sessionStore';
import { CHAT_DEFAULT_MODEL_ID, CODE_DEFAULT_MODEL_ID } from '@/shared/constants/models';
import type { MessageInput, SendContext, SendOutcome } from '@/shared/types/message';
import { getSessionModel, isRemoteSession, type Session } from '@/shared/types/session';
import type { UserChatMessage } from '@/shared/types/transcript';
import { isFileReference, REMOTE_FILE_REFUSAL } from '@/shared/utils/attachments';
import type { MessageSenderDeps, SendFlowHost } from './collaborators';
import { buildAcpContentBlocks } from './contentBlocks';
import { hydrateMessageAttachments } from './messageAttachments';
import type { PendingSend } from './pendingSends';
import { getAndPersistSessionState, replaceRetiredModel, reportRefusal, sessionStartRequest } from './sessionBinding';
import { type StoredPrompt, storePrompt, takePromptBack } from './sessionCommits';
import type { StreamContext } from './streamContext';
import { runAgentStream } from './turnStream';

const log = createLogger('messageSender.sendFlow');

export interface Send {
  message: MessageInput;
  context: SendContext;
  sessionId: string;
  /** Finds a folder for a session that has none. This may take minutes, because a worktree may have to be checked out. */
  resolveCwd(session: Session): Promise<string>;
}

/** Resolves when the turn has ended and its messages are stored. */
export async function sendTurn(host: SendFlowHost, send: Send): Promise<SendOutcome> {
  const { sessionId, message, context } = send;
  const { deps, pendingSends, settings, agentRuns } = host;
  const previous = pendingSends.get(sessionId);
  // Only one prompt can wait for the end of a failed turn.
  if (previous && !(previous.hasFailed && settings.isCurrent(sessionId, previous.config))) return 'refused';
  const config = settings.beginPrompt(sessionId, context);
  const wasStopped = previous?.abort.signal.aborted;
  if (previous) await previous.ended;
  // The page no longer shows the failed turn as running, so the user has stopped this prompt.
  const isStopped = previous?.abort.signal.aborted !== wasStopped;
  if (isStopped || agentRuns.isStreaming(sessionId)) {
    settings.endPrompt(sessionId, config);
    return isStopped ? 'aborted' : 'refused';
  }
  const { id: messageId = randomUUID(), text: content, attachments, echoUserMessage } = message;
  const prompt = { role: 'user', messageId, content, attachments, timestamp: Date.now() } as const;
  // A message that the page still has to display didn't come from a composer.
  const pending = pendingSends.begin(sessionId, config, echoUserMessage ? undefined : prompt);
  try {
    const record = await deps.sessionStore.get(sessionId);
    if (!record) {
      deps.pageMessenger.error(
        sessionId,
        'This conversation could not be read from the disk, so your message was not sent.',
      );
      return 'refused';
    }
    const turn = { snap: turnSnapshot(record, prompt), baselineMessageCount: record.messages.length };
    const outcome = await sendPrompt(host, send, pending, record, turn);
    // Sent only now that the prompt has been taken back, because the page may send the next one immediately.
    if (outcome === 'aborted') {
      deps.pageMessenger.post({ type: 'agentDone', sessionId, aborted: true });
      void deps.sessionStatusPolicy.turnAborted(sessionId);
    }
    return outcome;
  } finally {
    pending.end();
    settings.endPrompt(sessionId, config);
    // The agent may continue by itself.
    if (context.isQueued) void settings.restore(sessionId);
    if (pending.isAnnounced) await deps.sessionStatusPolicy.foregroundActivityEnded(sessionId);
  }
}

async function sendPrompt(
  host: SendFlowHost,
  send: Send,
  pending: PendingSend,
  record: Session,
  prompt: StoredPrompt,
): Promise<SendOutcome> {
  const { message, context, sessionId } = send;
  const { text, attachments, echoUserMessage } = message;
  const { sessionStore } = host.deps;
  let turn: RunningTurn | Unsent;
  try {
    // The stored model has priority, because the page may not know the latest one.
    const model = getSessionModel(record);
    pending.config.modelId ||= model ?? context.modelId;
    // If the disk is full, send the prompt anyway.
    if (!model && context.modelId) await sessionStore.addModelHistoryEntry(sessionId, context.modelId).catch(() => {});
    // Nothing else keeps a prompt that didn't come from a composer.
    if (echoUserMessage) {
      // Must happen before the prompt is stored. Otherwise, a page that opens the session in between would receive the
      // prompt twice: with the conversation and as an event.
      host.deps.pageMessenger.post({ type: 'userMessageSent', sessionId, text, attachments });
      await storePrompt(sessionStore, prompt);
    }
    turn = await beginTurn(host, send, pending, record, prompt);
  } finally {
    void pending.allowRestarts?.();
  }
  if (typeof turn === 'string') return turn;
  await turn.ended;
  // If the application is exiting, the prompt has stayed in the conversation, so the composer must not take it back.
  return !turn.context.undelivered || pending.prompt ? 'delivered' : 'refused';
}

type Unsent = Exclude<SendOutcome, 'delivered'>;

/** Stores the prompt and delivers it to its agent, or tells the page why that failed. */
async function beginTurn(
  host: SendFlowHost,
  send: Send,
  pending: PendingSend,
  record: Session,
  prompt: StoredPrompt,
): Promise<RunningTurn | Unsent> {
  const { deps } = host;
  const { sessionStore, sessionStatusPolicy, pageMessenger } = deps;
  const { sessionId } = send;
  const { signal } = pending.abort;
  if (isRemoteSession(record) && send.message.attachments?.some(isFileReference)) {
    pageMessenger.error(sessionId, REMOTE_FILE_REFUSAL);
    return 'unsendable';
  }
  const state = await unlessAborted(signal, bootstrapSendSession(host, record, send, pending));
  if (!state && !signal.aborted) return 'refused';
  pending.announce();
  pageMessenger.post({ type: 'streamStart', sessionId });
  void sessionStatusPolicy.sendAccepted(sessionId);
  if (!state || signal.aborted) return 'aborted';
  host.steers.recover(record);

  // The agent names a new conversation after this prompt. The session may already have a title, because the agent has
  // lost its conversation or the user has named it.
  const isNew = record.acpSessionId !== state.acpSessionId;
  const keepsTitle = isNew && (record.messages.length > 0 || hasChosenTitle(record));
  // The user may have renamed the session while it was starting.
  const title = sessionStore.findMetaSync(sessionId)?.title ?? record.title;
  if (record.scheduledRun || record.isTitleUnsent || keepsTitle || title !== record.title)
    pushTitle(deps, { ...record, title });
  const sendable = await resolveAttachments(deps, sessionId, send.message);
  if (!sendable) return 'unsendable';
  try {
    // The user may have made another choice that the agent hasn't answered yet.
    await unlessAborted(signal, host.settings.syncSessionConfig(sessionId));
  } catch (error) {
    reportFailedStart(deps, sessionId, error);
    void sessionStatusPolicy.turnErrored(sessionId);
    return 'refused';
  }

  // Store the prompt before the agent receives it. After a crash, the composer could otherwise offer a prompt that the
  // agent has already carried out.
  const isWorking = () => host.agentRuns.isStreaming(sessionId);
  // On exit the agent is being stopped, so it would no longer receive the prompt.
  const canBegin = () => !signal.aborted && !isWorking() && !isAppQuitting();
  const isStoredNow = canBegin() && !send.message.echoUserMessage;
  if (isStoredNow) await storePrompt(sessionStore, prompt);
  // There must be no `await` between this check and the start of the turn, so that a later stop finds the turn.
  if (canBegin()) return startTurn(host, pending, sendable, state, prompt);
  if (!signal.aborted && isWorking()) {
    pending.yieldToAgentRun();
    pageMessenger.post({ type: 'notify', level: 'info', message: STILL_WORKING });
  }
  if (isStoredNow) {
    const snap = { ...prompt.snap, lastUserPromptAt: record.lastUserPromptAt };
    await takePromptBack(sessionStore, pending, { ...prompt, snap });
  }
  return signal.aborted ? 'aborted' : 'refused';
}

/**
 * Returns the step's result, or `undefined` as soon as the user stops the send. The step then continues, but its result
 * is ignored.
 */
function unlessAborted<T>(signal: AbortSignal, step: Promise<T>): Promise<T | undefined> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) resolve(undefined);
    signal.addEventListener('abort', () => resolve(undefined));
    step.then(resolve, reject);
  });
}

// ---- The stored prompt

function turnSnapshot(record: Session, prompt: UserChatMessage): TurnSnapshot {
  const { id, updatedAt, messages, environment, scheduledRun } = record;
  return {
    id,
    environment,
    updatedAt,
    lastUserPromptAt: new Date(prompt.timestamp ?? Date.now()).toISOString(),
    messages: [prompt],
    // The first prompt of a scheduled run comes from its task. Any later one is a reply by the user.
    ...(scheduledRun && { scheduledRun: { ...scheduledRun, replied: scheduledRun.replied || messages.length > 0 } }),
  };
}

// ---- Binding the session to the agent

/** Returns `undefined` if the session could not be bound; the page has been told why. */
async function bootstrapSendSession(
  { deps, settings }: SendFlowHost,
  record: Session,
  send: Send,
  pending: PendingSend,
): Promise<SessionState | undefined> {
  const { acpHandler } = deps;
  const { context, resolveCwd } = send;
  const { config, abort } = pending;
  const { signal } = abort;
  try {
    const cwd = record.cwd?.trim() || (await resolveCwd(record));
    // Store the folder, because it is needed to find the agent's log of the conversation.
    if (cwd && !record.cwd?.trim()) await deps.sessionStore.updateCwd(record.id, cwd);
    const request = await sessionStartRequest(deps, record, cwd);
    await acpHandler.followConfig();
    if (signal.aborted) return undefined;
    if (!isRemoteSession(record)) pending.allowRestarts = acpHandler.restartGate.hold('startingSends');
    const binding = await getAndPersistSessionState(deps, request);
    if (!binding) return undefined;
    if (binding.kind === 'remote') {
      if (!signal.aborted) reportRefusal(deps, record.id, binding.refusal);
      return undefined;
    }
    const { state } = binding;
    const { acpSessionId } = state;
    log.info({ sessionId: record.id, acpSessionId, cwd }, '[mcp-diag] send: message after session load/send');
    const builtIn = record.scope === 'chat' ? CHAT_DEFAULT_MODEL_ID : CODE_DEFAULT_MODEL_ID;
    const wanted = config.modelId;
    const models = { wanted, fallbacks: [getSessionModel(record), context.modelId, builtIn] };
    const replacement = await replaceRetiredModel(deps, record.id, state, models);
    if (replacement && config.modelId === wanted) config.modelId = replacement;
    // Also after a stop, because the agent now has the session open, and may continue by itself.
    await settings.syncSessionConfig(record.id);
    return state;
  } catch (error) {
    if (signal.aborted) return undefined;
    // Also report the error as an event: the page that made the request may be gone, and nothing waits for the result
    // of a queued prompt.
    reportFailedStart(deps, record.id, error);
    if (!isAuthRequiredError(error) && !(error instanceof OptionRefusedError)) throw error;
    return undefined;
  } finally {
    // A stopped send has already returned, so a restart that waited for this start would be forgotten.
    if (signal.aborted) void acpHandler.restartGate.maybeFirePendingRestart();
  }
}

function reportFailedStart({ pageMessenger }: MessageSenderDeps, sessionId: string, error: unknown): void {
  if (!isAuthRequiredError(error)) return pageMessenger.error(sessionId, errorMessage(error));
  pageMessenger.post({ type: 'authRequired', sessionId });
  pageMessenger.error(sessionId, 'Authentication required', errorMessage(error));
}

function pushTitle({ acpHandler, sessionStore }: MessageSenderDeps, session: Session): void {
  const { id, title, scheduledRun, isTitleUnsent } = session;
  const failure = `${scheduledRun ? 'scheduled run: ' : ''}title push to agent failed`;
  const push = async () => {
    await acpHandler.setSessionTitle(id, title);
    if (isTitleUnsent) await sessionStore.update(id, { isTitleUnsent: false });
  };
  push().catch((error: unknown) => log.warn({ sessionId: id }, failure, error));
}

/** Returns `undefined` if an attached file is gone; the page has been told which one. */
async function resolveAttachments(
  { readBlob, findFile, pageMessenger, sessionStatusPolicy }: MessageSenderDeps,
  sessionId: string,
  message: MessageInput,
): Promise<MessageInput | undefined> {
  try {
    return await hydrateMessageAttachments(message, readBlob, findFile);
  } catch (error) {
    // Don't log the error itself: its message contains the file's name.
    log.error({ sessionId }, 'send: attachment hydration failed');
    pageMessenger.error(sessionId, errorMessage(error));
    void sessionStatusPolicy.turnErrored(sessionId);
    return undefined;
  }
}

interface RunningTurn {
  context: StreamContext;
  ended: Promise<void>;
}

/**
 * Sends the prompt synchronously, so that nothing can happen between the caller's last check and the start of the turn.
 */
function startTurn(
  host: SendFlowHost,
  pending: PendingSend,
  message: MessageInput,
  sessionState: SessionState,
  { snap, baselineMessageCount }: StoredPrompt,
): RunningTurn {
  const { acpSessionId } = sessionState;
  const { id } = snap;
  const context: StreamContext = {
    id,
    acpSessionId,
    snap,
    baselineMessageCount,
    pendingSegments: [],
    streamingText: '',
    undelivered: false,
  };
  pending.beginTurn(context);
  const contentBlocks = buildAcpContentBlocks(message, host.deps.acpHandler.agentSupportsImages(acpSessionId));
  return { context, ended: runAgentStream(host, pending, context, contentBlocks, requestHandler(host.deps, id)) };
}

/** Forwards the agent's permission requests to the user. */
export function requestHandler(
  { acpHandler, pageMessenger, sessionStatusPolicy }: MessageSenderDeps,
  id: string,
): AcpRequestHandler {
  return acpHandler.createRequestHandler((request) => {
    pageMessenger.post({ ...request, sessionId: id });
    void sessionStatusPolicy.promptArrived(id);
  });
}
