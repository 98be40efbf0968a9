// Opens one connection to a session in a remote workspace: checks whether the session still exists, connects to it and
// opens its conversation. A failure leaves nothing open, and its type shows whether a retry can help.
import { PROTOCOL_VERSION, type InitializeRequest } from '@agentclientprotocol/sdk';
import { registerAcpTransportCounters, unregisterAcpTransportCounters } from '@/main/core/diagnostics/memory/counters';
import { createLogger } from '@/main/core/logging';
import {
  isRemoteSessionStateError,
  RemoteSessionError,
  RemoteSessionHarnessExitedError,
  RemoteSessionLostError,
  RemoteSessionTakenOverError,
  retryCopy,
} from '@/main/core/remoteSessionErrors';
import { adaptClientConnection } from '@/main/sessionProvider/client/acpPeer';
import { messageStreams, type DescribeEnd } from '@/main/sessionProvider/client/acpStreams';
import { CLIENT_INFO } from '@/main/sessionProvider/client/clientRequests';
import type { RemoteAcpProvider } from '@/main/sessionProvider/client/remoteAcpProvider';
import { createAcpClassifier } from '@/main/sessionProvider/process/acpTrace';
import type { AcpConnection, SessionState } from '@/main/sessionProvider/types';
import { MODEL_THINKING_VERSION, VENDOR_KEY } from '@/shared/acp/vendor';
import type { Session } from '@/shared/types/session';
import type { TurnErrorData, TurnErrorKind } from '@/shared/types/turnError';
import { logLifecycle, remoteCorrelation } from '../correlation';
import { classifyFatalClose, closeForLog, type SupervisedConnection } from '../worker/reconnectSupervisor';
import { createStallDetector, type StallDetector } from '../worker/stallDetector';
import type { RemoteWorkspaceWorkerService } from '../worker/workerService';
import type { WebSocketFactory } from '../worker/workerSocket';
import { type CloseRecord, dialWorkerStream, STALL_WIRE_REASON, type WorkerStream } from '../worker/workerStream';
import {
  errorName,
  handshake,
  openConversation,
  type Conversation,
  type ConversationStore,
} from './remoteConversation';

const log = createLogger('remoteWorkspaces.attach');

/** No files, terminals or forms, because the agent works on another computer. */
const INITIALIZE_PARAMS: InitializeRequest = {
  protocolVersion: PROTOCOL_VERSION,
  clientInfo: CLIENT_INFO,
  clientCapabilities: { subagents: {}, _meta: { [VENDOR_KEY]: { modelThinking: MODEL_THINKING_VERSION } } },
};

export interface SessionConnectionDeps {
  worker: Pick<RemoteWorkspaceWorkerService, 'readSession'>;
  sessionStore: ConversationStore;
  webSocketFactory?: WebSocketFactory;
}

export interface SessionDialArgs {
  session: Session;
  workspaceId: string;
  /** The session's name in the workspace. */
  name: string;
  workspaceUri: string;
  /** Must be new for each connection attempt. */
  token: string;
  /** Receives the connection when it is ready, and is disconnected when the link ends. */
  provider: RemoteAcpProvider;
  /** Number of the connection attempt, for the log. */
  attempt: number;
}

export interface SessionConnection {
  state: SessionState;
  supervisorConnection: SupervisedConnection;
}

export async function dialSessionConnection(
  { worker, sessionStore, webSocketFactory }: SessionConnectionDeps,
  args: SessionDialArgs,
): Promise<SessionConnection> {
  const { session, workspaceId, name, workspaceUri, token, provider, attempt } = args;
  const correlation = remoteCorrelation(session.id, workspaceId);
  logLifecycle(log, correlation, 'dial-attempt', { attempt });
  await checkSession(worker, args);

  let closeRecord: CloseRecord | undefined;
  let reportClosed!: (record: CloseRecord) => void;
  const closed = new Promise<CloseRecord>((resolve) => {
    reportClosed = resolve;
  });
  const onClosed = (record: CloseRecord) => {
    closeRecord = record;
    reportClosed(record);
  };
  const describeEnd: DescribeEnd = (cause) => {
    // The error belongs to a message that could not be sent.
    if (cause instanceof RemoteSessionError) return cause;
    // Without a record, this application closed the link, for example on sign-out, and won't restore it.
    if (!closeRecord) return new LinkEndedError();
    return new LinkEndedError(classifyFatalClose(closeRecord) ?? new Error(LINK_LOST));
  };
  let link: ProtocolLink | undefined;
  let conversation: Conversation | undefined;
  try {
    const stream = await dialWorkerStream({ workspaceUri, sessionName: name, token, onClosed, webSocketFactory });
    const onStall = () => logLifecycle(log, correlation, 'stall', { attempt });
    link = openProtocol(stream, provider, describeEnd, onStall);
    const { connection, stallDetector, close } = link;
    const initialized = connection.initialize(INITIALIZE_PARAMS);
    const { agentCapabilities } = await handshake(correlation, 'initialize', initialized);
    conversation = await openConversation(connection, { session, correlation, provider, sessionStore });
    // The link may have closed right after the last response.
    connection.signal.throwIfAborted();
    stallDetector.handshakeEnded();
    provider.setConnection(connection, agentCapabilities);
    provider.continueTurn(conversation.state, conversation.isMidTurn === true);
    connection.signal.addEventListener('abort', () => provider.clearConnectionIfCurrent(connection), { once: true });
    logLifecycle(log, correlation, 'dial-ok', { attempt });
    return { state: conversation.state, supervisorConnection: { closed, close } };
  } catch (error) {
    link?.close();
    provider.setConnection(null);
    if (conversation?.replayAttempt !== undefined) {
      provider.discardPendingSubagentReplay(conversation.state.acpSessionId, conversation.replayAttempt);
    }
    if (closeRecord) logLifecycle(log, correlation, 'close', closeForLog(closeRecord));
    const failure = (closeRecord && classifyFatalClose(closeRecord)) ?? attachFailure(error, workspaceId);
    logLifecycle(log, correlation, 'dial-failed', { attempt, error: failure.name });
    throw failure;
  }
}

/** Uses HTTP, because a rejected WebSocket connection gives no reason. */
async function checkSession(worker: SessionConnectionDeps['worker'], args: SessionDialArgs): Promise<void> {
  const { session, workspaceId, name, workspaceUri, token } = args;
  const logStep = (properties?: Record<string, unknown>) =>
    logLifecycle(log, remoteCorrelation(session.id, workspaceId), 'preflight', properties);
  logStep();
  const found = await worker.readSession({ workspaceUri, workspaceId, name, token }).catch((error: unknown) => {
    logStep({ ok: false, error: errorName(error) });
    throw error;
  });
  logStep({ found: found !== null, ...found });
  if (found?.alive) return;
  const reason = found ? 'is no longer running' : 'is gone — it was deleted or never existed';
  throw new RemoteSessionLostError(
    `The session on remote workspace '${workspaceId}' ${reason}. Start a new session for a new remote environment.`,
  );
}

interface ProtocolLink {
  connection: AcpConnection;
  stallDetector: StallDetector;
  close(): void;
}

let connectionCount = 0;

const LINK_LOST =
  'The connection to the remote workspace was lost and will be restored automatically. The agent keeps working there.';
const LINK_CLOSED =
  'The session was disconnected from its remote workspace. The agent keeps working there. Send a message to reconnect.';

/** Rejects the requests that were still waiting for a response. Without a cause, this application closed the link. */
export class LinkEndedError extends Error {
  readonly data: TurnErrorData;

  constructor(cause = new Error(LINK_CLOSED)) {
    super(cause.message, { cause });
    this.data = { kind: remoteErrorKind(cause) };
  }
}

export function remoteErrorKind(error: Error): TurnErrorKind {
  if (error instanceof RemoteSessionTakenOverError) return 'remote_taken_over';
  const isDead = error instanceof RemoteSessionHarnessExitedError || error instanceof RemoteSessionLostError;
  return isDead ? 'remote_dead' : 'transport_failure';
}

function openProtocol(
  { stream, bytesReceived, close, kill }: WorkerStream,
  provider: RemoteAcpProvider,
  describeEnd: DescribeEnd,
  onStall: () => void,
): ProtocolLink {
  const stallDetector = createStallDetector(() => {
    onStall();
    kill(STALL_WIRE_REASON);
  }, bytesReceived);
  connectionCount += 1;
  const name = `remote-conn-${connectionCount}`;
  const counters = registerAcpTransportCounters(name);
  const trace = createAcpClassifier(name);
  const observer: typeof trace = {
    record(direction, message) {
      trace.record(direction, message);
      if (direction === 'in') stallDetector.inbound(message);
      else stallDetector.outbound(message);
    },
  };
  const streams = messageStreams(stream.readable, stream.writable, observer, { describeEnd, counters });
  const connection = adaptClientConnection(provider.client.connect(streams));
  const end = () => {
    stallDetector.dispose();
    unregisterAcpTransportCounters(name);
  };
  connection.signal.addEventListener('abort', end, { once: true });
  return {
    connection,
    stallDetector,
    close() {
      end();
      close();
    },
  };
}

function attachFailure(error: unknown, workspaceId: string): Error {
  if (isRemoteSessionStateError(error)) return error;
  const message = retryCopy(`Could not attach to the session on remote workspace '${workspaceId}'`);
  log.error({ workspaceId }, message, error);
  return new RemoteSessionError(message, error);
}
