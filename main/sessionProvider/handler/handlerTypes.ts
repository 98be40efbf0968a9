// What `AcpHandler` needs of its surroundings, and the records through which a session is started.
import type { McpServer, SessionConfigOption } from '@agentclientprotocol/sdk';
import type { Emit } from '@/bridge/events';
import type { PermissionOptionKind } from '@/shared/acp/protocol';
import type { RestartHindrance } from '@/shared/mcp/config';
import type { Organization } from '@/shared/types/account';
import type { FileAttachment } from '@/shared/types/attachment';
import type { DesktopConfig } from '@/shared/types/config';
import type { Session } from '@/shared/types/session';
import type { ToolDiff } from '@/shared/types/toolCall';
import type {
  JsonRecord,
  LocalSessionProvider,
  SessionCallbacks,
  RemoteSessionProvider,
  SessionState,
  StreamCallbacks,
} from '../types';
import type { SessionRegistry } from './sessionRegistry';

// ---- surroundings

/** The part of the platform host that the harness's requests reach. */
export interface HandlerHost {
  readonly runtime: { isPackaged: boolean };
  readonly paths: { tavrinSkillsDir(): string };
  readonly fs: {
    writeFile(path: string, bytes: Uint8Array): Promise<void>;
    exists(path: string): Promise<boolean>;
  };
  readonly editor: { openFile(path: string): Promise<void> };
  emit: Emit;
}

export interface ConfigReader {
  readonly isHarnessMissing?: boolean;
  readonly isUnreadable?: boolean;
  getConfig(): DesktopConfig;
}

/** Stops the attachments to remote workspaces; absent where sessions run only on this machine. */
export interface RemoteAttachments {
  stopSession(sessionId: string): void;
  stopAll(): void;
}

export interface AcpHandlerOptions {
  registry: SessionRegistry;
  sessionStore: { get(id: string): Promise<Session | null> };
  /** Builds the session start over the handler's own look-ups; called once, by the constructor. */
  createSessionStart(deps: SessionStartDeps): SessionStart;
  /** The agent's own interface in a terminal has the session's conversation. */
  isInTerminal?(sessionId: string): boolean;
  remoteSessionAttach?: RemoteAttachments;
  onReadiness?(ready: boolean): void;
  /** A restart that had been put off has succeeded. */
  onRestarted?(): void;
  onRestartFailed?(message: string): void;
  onRestartDeferred?(waitsFor: RestartHindrance): void;
  /** The discovery session of one folder, or of all of them, is gone. */
  onDiscoveryInvalidated?(cwd?: string): void;
  /** A sign-in or a sign-out has completed. */
  onAuthenticationChanged?(): void;
  getCurrentOrganization?(): Promise<Organization | undefined>;
  /** Replaces the harness's client, in tests. */
  createProvider?(config: DesktopConfig, callbacks: SessionCallbacks): LocalSessionProvider;
}

export type SessionStreamFactory = (sessionId: string, acpSessionId: string) => StreamCallbacks;

// ---- starting a session

export interface SessionStartRequest {
  /** Working directory of a local session. */
  cwd: string;
  /** The application's own id. */
  sessionId: string;
  /** The conversation to go on with, when the session has had one. */
  acpSessionId?: string;
  /** Chat sessions get the user's memory preference. */
  applyMemoryDefault: boolean;
  appendSystemPrompt?: string;
  mcpServers?: McpServer[];
}

export type SessionStartDecision =
  | { kind: 'remote-live'; state: SessionState; provider: RemoteSessionProvider }
  | { kind: 'local'; tracked: SessionState | null }
  | { kind: 'parked'; session: Session; workspaceId: string }
  | {
      kind: 'remote-create';
      session: Session;
      workspaceId: string;
      /** On this machine, to find the repository that the workspace gets; empty for none. */
      projectFolder: string;
    }
  | { kind: 'refused'; refusal: Error };

export type SessionStartResult =
  /** Null when the harness was stopped meanwhile and the start was given up. */
  | { kind: 'local'; state: SessionState | null }
  | { kind: 'remote-attached'; state: SessionState; provider: RemoteSessionProvider }
  | { kind: 'remote'; refusal: Error };

export interface SessionStart {
  /** Where the session would run; starts nothing. */
  resolve(request: SessionStartRequest): Promise<SessionStartDecision>;
  start(request: SessionStartRequest): Promise<SessionStartResult>;
}

/** Held while a local session starts: keeps restarts away, and knows whether the harness was stopped since. */
export interface StartGuard {
  isStale(): boolean;
  release(): void;
}

/** What the session start gets from `AcpHandler`. */
export interface SessionStartDeps {
  getOrCreateProvider(): LocalSessionProvider;
  beginStart(): StartGuard;
  /** Gives a bound chat the user's memory preference; never fails. */
  applyMemoryDefault(sessionId: string): Promise<void>;
  onConfigOptionUpdate(acpSessionId: string, options: SessionConfigOption[], modelThinkingSupported: boolean): void;
  /** The state of a local session that its harness still knows. */
  localTracked(acpSessionId: string): SessionState | null;
  /** A remote session with a live connection. */
  remoteTracked(acpSessionId: string): { state: SessionState; provider: RemoteSessionProvider } | null;
  /** The same by the application's own id. */
  localBinding(sessionId: string): SessionState | null;
}

// ---- permission requests

/** The options in the harness's order, with its own labels. */
export interface ApprovalPrompt {
  type: 'requestApproval';
  /** The application's session id; null when the session is bound no more. */
  sessionId: string | null;
  toolCallId: string;
  /** Quoted by the answer. */
  approvalId: string;
  subagentSessionId?: string;
  name: string;
  args: JsonRecord;
  diffs?: ToolDiff[];
  options: { kind: PermissionOptionKind; label: string }[];
}

// ---- steering

/** Guidance that the user typed into a running turn. */
export interface SteerEvent {
  /** The id under which the session was addressed: the application's own. */
  sessionId: string;
  steerPrompt: string;
  attachments: FileAttachment[];
  issuedAt: number;
}
