// What `AcpHandler` needs from the rest of the main process, and the types for starting a session.
import type { McpServer, SessionConfigOption } from '@agentclientprotocol/sdk';
import type { ApprovalOption, Emit } from '@/bridge/events';
import type { RestartBlocker } from '@/shared/mcp/config';
import type { Organization } from '@/shared/types/account';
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

// ---- dependencies

/** The part of the platform host that the agent's requests use. */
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

/** Stops the connections to remote workspaces. Absent if sessions run only on this machine. */
export interface RemoteAttachments {
  stopSession(sessionId: string): void;
  stopAll(): void;
}

export interface AcpHandlerOptions {
  registry: SessionRegistry;
  sessionStore: { get(id: string): Promise<Session | null> };
  /** The constructor of `AcpHandler` calls this once, and passes the functions that starting a session needs. */
  createSessionStart(deps: SessionStartDeps): SessionStart;
  /** True while the session's conversation is open in a terminal, in the agent's own interface. */
  isInTerminal?(sessionId: string): boolean;
  remoteSessionAttach?: RemoteAttachments;
  onReadiness?(ready: boolean): void;
  /** Called after a deferred restart has succeeded. */
  onRestarted?(): void;
  onRestartFailed?(message: string): void;
  onRestartDeferred?(waitsFor: RestartBlocker): void;
  /** Called when the discovery session of one folder, or of all folders, is gone. */
  onDiscoveryInvalidated?(cwd?: string): void;
  /** Called after a sign-in or sign-out has completed. */
  onAuthenticationChanged?(): void;
  getCurrentOrganization?(): Promise<Organization | undefined>;
  /** Lets tests replace the agent's client. */
  createProvider?(config: DesktopConfig, callbacks: SessionCallbacks): LocalSessionProvider;
}

export type SessionStreamFactory = (sessionId: string, acpSessionId: string) => StreamCallbacks;

// ---- starting a session

export interface SessionStartRequest {
  /** Working directory of a local session. */
  cwd: string;
  /** The application's own id. */
  sessionId: string;
  /** The conversation to continue, if the session already has one. */
  acpSessionId?: string;
  /** True for chats, which use the user's memory preference. */
  applyMemoryDefault: boolean;
  appendSystemPrompt?: string;
  mcpServers?: McpServer[];
  /** False if the user doesn't need the session now, so that a suspended remote workspace stays suspended. */
  isRequested?: boolean;
}

export type SessionStartDecision =
  | { kind: 'remote-live'; state: SessionState; provider: RemoteSessionProvider }
  | { kind: 'local'; tracked: SessionState | null }
  | { kind: 'parked'; session: Session; workspaceId: string }
  | {
      kind: 'remote-create';
      session: Session;
      workspaceId: string;
      /** The local folder whose repository the workspace gets; empty for none. */
      projectFolder: string;
    }
  | { kind: 'refused'; refusal: Error };

export type SessionStartResult =
  /** The state is null if the agent was stopped while the session was starting. */
  | { kind: 'local'; state: SessionState | null }
  | { kind: 'remote-attached'; state: SessionState; provider: RemoteSessionProvider }
  | { kind: 'remote'; refusal: Error };

export interface SessionStart {
  /** Decides where the session would run, without starting it. */
  resolve(request: SessionStartRequest): Promise<SessionStartDecision>;
  start(request: SessionStartRequest): Promise<SessionStartResult>;
}

/** Exists while a local session starts: delays restarts, and knows whether the agent has been stopped since. */
export interface StartGuard {
  isStale(): boolean;
  release(): void;
}

/** What `AcpHandler` provides for starting sessions. */
export interface SessionStartDeps {
  getOrCreateProvider(): LocalSessionProvider;
  beginStart(): StartGuard;
  /** Applies the user's memory preference to a bound chat. Never rejects. */
  applyMemoryDefault(sessionId: string): Promise<void>;
  onConfigOptionUpdate(acpSessionId: string, options: SessionConfigOption[], modelThinkingSupported: boolean): void;
  /** Returns the state of a local session that is still open in the agent. */
  localTracked(acpSessionId: string): SessionState | null;
  /** Returns a remote session whose connection is open. */
  remoteTracked(acpSessionId: string): { state: SessionState; provider: RemoteSessionProvider } | null;
  /** Like `localTracked`, but takes the application's session id. */
  localBinding(sessionId: string): SessionState | null;
}

// ---- permission requests

export interface ApprovalPrompt {
  type: 'requestApproval';
  /** The application's session id; null if the session is no longer bound. */
  sessionId: string | null;
  toolCallId: string;
  /** Identifies the request in the user's answer. */
  approvalId: string;
  subagentSessionId?: string;
  name: string;
  args: JsonRecord;
  diffs?: ToolDiff[];
  options: ApprovalOption[];
}
