// What the flows of this folder need of the services around them.
import type { McpServer } from '@agentclientprotocol/sdk';
import type { WebviewMessenger } from '@/main/orchestration/webviewMessenger';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { SnapshotOptions, TurnSnapshot } from '@/main/sessions/sessionStore';
import type { FileAttachment } from '@/shared/types/attachment';
import type { PermissionMode, Session, SettledRunOutcome } from '@/shared/types/session';

/** The stored sessions. Every write is put in its session's queue at once, so writes keep the order of the calls. */
export interface SessionRecords {
  getSession(id: string): Promise<Session | null | undefined>;
  /** The session on the screen. */
  getActiveSession(): Promise<Session | null | undefined>;
  persistSessionId(id: string, acpSessionId: string): Promise<unknown>;
  persistPermissionMode(id: string, mode: PermissionMode): Promise<unknown>;
  persistModel(id: string, modelId: string): Promise<unknown>;
  /** The messages of a turn, while it runs and at its end. */
  saveSnapshotToSession(snapshot: TurnSnapshot, options: SnapshotOptions): Promise<unknown>;
  /** The prompt that begins a turn, or with an empty list the record as it was before. */
  saveSnapshotPreservingStatus(snapshot: TurnSnapshot, options: SnapshotOptions): Promise<unknown>;
  setDraft(id: string, text: string): void;
  notifySessionMetaChanged(): void;
}

/** Turns what happens to a session into the status that lists show. Never rejects; nobody waits for most of it. */
export interface TurnStatus {
  sendAccepted(sessionId: string): Promise<void>;
  promptArrived(sessionId: string): Promise<void>;
  promptAnswered(sessionId: string): Promise<void>;
  turnCompleted(sessionId: string): Promise<void>;
  turnAborted(sessionId: string): Promise<void>;
  turnErrored(sessionId: string): Promise<void>;
  foregroundActivityEnded(sessionId: string): Promise<void>;
  sessionClosed(sessionId: string): Promise<void>;
  backgroundTaskUpdated(sessionId: string, toolCallId: string, status?: string, handoff?: boolean): Promise<void>;
  hasBackgroundTask(sessionId: string, toolCallId: string): boolean;
  /** What goes on in the session beside its turns. */
  backgroundWork(sessionId: string): { toolCallIds: string[]; isCompacting: boolean };
}

/** Told when an agent begins and ends a run by itself. */
export interface RunBoundary {
  onRunStart(sessionId: string, acpSessionId: string, reason?: string): void;
  onRunEnd(sessionId: string, stopReason?: string): void;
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
  | 'getPendingElicitations'
  | 'getProviderCapabilities'
  | 'getSessionState'
  | 'ingestTodoToolCall'
  | 'maybeFirePendingRestart'
  | 'onSessionClosed'
  | 'onSteerInjected'
  | 'onSteerSubmitted'
  | 'resolveElicitation'
  | 'sendMessage'
  | 'setModel'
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
  /** A turn of a scheduled run has ended. */
  onTurnSettled?(sessionId: string, outcome: SettledRunOutcome): void;
  /** Servers that the session gets beside the harness's own. */
  mcpServersFor?(session: Session): McpServer[];
}
