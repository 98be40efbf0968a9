// What the flows of this folder need of the services around them.
import type { McpServer } from '@agentclientprotocol/sdk';
import type { RunBoundary } from '@/main/orchestration/sessionCallbacks';
import type { TurnStatus } from '@/main/orchestration/sessionStatusPolicy';
import type { WebviewMessenger } from '@/main/orchestration/webviewMessenger';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { SnapshotOptions, TurnSnapshot } from '@/main/sessions/sessionStore';
import type { FileAttachment } from '@/shared/types/attachment';
import type { PermissionMode, Session, SettledRunOutcome } from '@/shared/types/session';
import type { ChatMessage } from '@/shared/types/transcript';
import type { SteerEchoes } from './steerEchoes';
import type { PendingSend, StreamContext } from './streamContext';

/** The stored sessions. Every write is put in its session's queue at once, so writes keep the order of the calls. */
export interface SessionRecords {
  getSession(id: string): Promise<Session | null | undefined>;
  /** The session on the screen. */
  getActiveSession(): Promise<Session | null | undefined>;
  findSessionMeta(id: string): Pick<Session, 'title'> | undefined;
  persistSessionId(id: string, acpSessionId: string): Promise<unknown>;
  persistCwd(id: string, cwd: string): Promise<unknown>;
  persistPermissionMode(id: string, mode: PermissionMode): Promise<unknown>;
  persistModel(id: string, modelId: string): Promise<unknown>;
  /** The messages of a turn, while it runs and at its end. */
  saveSnapshotToSession(snapshot: TurnSnapshot, options: SnapshotOptions): Promise<unknown>;
  /** The prompt that begins a turn, or with an empty list the record as it was before. */
  saveSnapshotPreservingStatus(snapshot: TurnSnapshot, options: SnapshotOptions): Promise<unknown>;
  /** For what the user writes while no turn of the session's own runs. */
  appendMessage(id: string, message: ChatMessage): Promise<unknown>;
  setDraft(id: string, text: string): void;
}

/** The bytes of a stored attachment; nothing for an id that is not there. */
export type BlobReader = (blobId: string) => Promise<{ base64: string; mimeType: string } | undefined>;

/** Whether the file that an attachment stands for still exists. */
export type BackingCheck = (attachment: FileAttachment) => Promise<boolean>;

/** What a turn asks of the harness. */
export type TurnHarness = Pick<
  AcpHandler,
  | 'agentSupportsImages'
  | 'awaitSteersSettled'
  | 'beginAdoptedSessionRun'
  | 'cancelTurn'
  | 'createRequestHandler'
  | 'endAdoptedSessionRun'
  | 'ensureSession'
  | 'followConfig'
  | 'getPendingApprovals'
  | 'getPendingElicitations'
  | 'getPendingSubagentElicitations'
  | 'getProviderCapabilities'
  | 'getSessionState'
  | 'getSubagentTitle'
  | 'holdRestarts'
  | 'isRemoteSession'
  | 'ingestTodoToolCall'
  | 'maybeFirePendingRestart'
  | 'onSessionClosed'
  | 'onSteerInjected'
  | 'onSteerSubmitted'
  | 'resolveApproval'
  | 'resolveElicitation'
  | 'sendMessage'
  | 'setModel'
  | 'setRequestHandler'
  | 'setSessionConfigOption'
  | 'setSessionStreamFactory'
  | 'setSessionTitle'
>;

export interface MessageSenderDeps {
  sessionManager: SessionRecords;
  webviewMessenger: WebviewMessenger;
  acpHandler: TurnHarness;
  sessionStatusPolicy: TurnStatus;
  sessionCallbackDispatcher: {
    setRunBoundary(boundary: RunBoundary): void;
    onSteersDropped(listener: (sessionId: string, texts: string[]) => void): void;
  };
  readBlob: BlobReader;
  hasBacking: BackingCheck;
  /** What the agent is told of the session's mode, empty for nothing. */
  systemPromptFor?(session: Session): Promise<string>;
  /** A turn of a scheduled run has ended. */
  onTurnSettled?(sessionId: string, outcome: SettledRunOutcome): void;
  /** Servers that the session gets beside the harness's own. */
  mcpServersFor?(session: Session): McpServer[];
}

/** What a send shares with the other operations of `MessageSender`. */
export interface SendFlowHost {
  deps: MessageSenderDeps;
  /** The running turns, by session. */
  streamContexts: Map<string, StreamContext>;
  /** The sends that have not returned, by session. */
  pendingSends: Map<string, PendingSend>;
  /** Those of them that the page has been told of. */
  acceptedSendIds: Set<string>;
  steerEchoes: SteerEchoes;
  isAgentRunActive(sessionId: string): boolean;
  /** What comes from now on does not belong to a run that was stopped before. */
  forgetStoppedRun(sessionId: string): void;
}
