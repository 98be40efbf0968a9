// The interfaces through which this folder uses the services around it.
import type { McpServer } from '@agentclientprotocol/sdk';
import type { SessionCallbackDispatcher } from '@/main/orchestration/sessionCallbacks';
import type { SessionManager } from '@/main/orchestration/sessionManager';
import type { TurnStatus } from '@/main/orchestration/sessionStatusPolicy';
import type { PageMessenger } from '@/main/orchestration/pageMessenger';
import type { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { FileAttachment } from '@/shared/types/attachment';
import type { Session, SettledRunOutcome } from '@/shared/types/session';
import type { PendingSends } from './pendingSends';
import type { SessionSettings } from './sessionSettings';
import type { Steers } from './steers';

/** Reads a stored attachment; returns `undefined` for an unknown id. */
export type BlobReader = (blobId: string) => Promise<{ base64: string; mimeType: string } | undefined>;

/** Returns the path where the agent can read the attached file, or `undefined` if the file is gone. */
export type FileFinder = (attachment: FileAttachment) => Promise<string | undefined>;

export interface MessageSenderDeps {
  sessionManager: Pick<SessionManager, 'getActiveSession'>;
  sessionStore: SessionStore;
  pageMessenger: PageMessenger;
  acpHandler: AcpHandler;
  sessionStatusPolicy: TurnStatus;
  sessionCallbackDispatcher: SessionCallbackDispatcher;
  readBlob: BlobReader;
  findFile: FileFinder;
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
  pendingSends: PendingSends;
  settings: SessionSettings;
  steers: Steers;
  agentRuns: {
    isStreaming(sessionId: string): boolean;
    adopt(sessionId: string, acpSessionId: string): void;
  };
}
