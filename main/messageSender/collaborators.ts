// The interfaces through which this folder uses the services around it.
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

/**
 * The stored sessions. Every write joins its session's queue immediately, so writes happen in the order of the calls.
 */
export interface SessionRecords {
  getSession(id: string): Promise<Session | null | undefined>;
  /** The session on the screen. */
  getActiveSession(): Promise<Session | null | undefined>;
  findSessionMeta(id: string): Pick<Session, 'title'> | undefined;
  persistSessionId(id: string, acpSessionId: string): Promise<unknown>;
  persistCwd(id: string, cwd: string): Promise<unknown>;
  persistPermissionMode(id: string, mode: PermissionMode): Promise<unknown>;
  persistModel(id: string, modelId: string): Promise<unknown>;
  /** Stores the messages of a turn, both while it runs and at its end. */
  saveSnapshotToSession(snapshot: TurnSnapshot, options: SnapshotOptions): Promise<unknown>;
  /** Stores the prompt that begins a turn. A snapshot without messages removes the prompt again. */
  saveSnapshotPreservingStatus(snapshot: TurnSnapshot, options: SnapshotOptions): Promise<unknown>;
  /** For messages that the user writes while none of the session's turns is running. */
  appendMessage(id: string, message: ChatMessage): Promise<unknown>;
  setDraft(id: string, text: string): void;
}

/** Reads a stored attachment; returns `undefined` for an unknown id. */
export type BlobReader = (blobId: string) => Promise<{ base64: string; mimeType: string } | undefined>;

/** Whether the attached file still exists. */
export type BackingCheck = (attachment: FileAttachment) => Promise<boolean>;

/** The part of `AcpHandler` that turns use. */
export type TurnHarness = Pick<
  AcpHandler,
  | 'agentSupportsImages'
  | 'awaitSteersSettled'
  | 'cancelTurn'
  | 'createRequestHandler'
  | 'ensureSession'
  | 'followConfig'
  | 'getPendingApprovals'
  | 'getPendingElicitations'
  | 'getPendingSubagentElicitations'
  | 'getProviderCapabilities'
  | 'getSessionState'
  | 'getSubagentTitle'
  | 'isRemoteSession'
  | 'ingestTodoToolCall'
  | 'onSessionClosed'
  | 'onSteerInjected'
  | 'onSteerSubmitted'
  | 'resolveApproval'
  | 'resolveElicitation'
  | 'restartGate'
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
  /** Instructions for the agent that depend on the session's mode; empty if there are none. */
  systemPromptFor?(session: Session): Promise<string>;
  /** Called when a turn of a scheduled run has ended. */
  onTurnSettled?(sessionId: string, outcome: SettledRunOutcome): void;
  /** MCP servers for this session, in addition to the agent's own. */
  mcpServersFor?(session: Session): McpServer[];
}

/** The state that a send shares with the other operations of `MessageSender`. */
export interface SendFlowHost {
  deps: MessageSenderDeps;
  /** The running turns, by session id. */
  streamContexts: Map<string, StreamContext>;
  /** The sends that have not returned yet, by session id. */
  pendingSends: Map<string, PendingSend>;
  /** The ids of those sends that have been announced to the page. */
  acceptedSendIds: Set<string>;
  steerEchoes: SteerEchoes;
  isAgentRunActive(sessionId: string): boolean;
  /** Call this when a turn has ended: nothing more can arrive from a run that was stopped before it. */
  forgetStoppedRun(sessionId: string): void;
}
