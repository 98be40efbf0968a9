// Builds the services around the agent and connects them: which service receives its reports, and where sessions start.
import type { Emit } from '@/bridge/events';
import type { ConfigManager } from '@/main/core/config/configManager';
import type { PlatformHost } from '@/main/core/platformHost';
import { SessionCallbackDispatcher } from '@/main/orchestration/sessionCallbacks';
import { SessionManager } from '@/main/orchestration/sessionManager';
import {
  LocalSessionCreator,
  SessionStartDecisionResolver,
  SessionStartWorkflow,
} from '@/main/orchestration/sessionStart';
import { createSessionStatusPolicy } from '@/main/orchestration/sessionStatusPolicy';
import type { TerminalAttention } from '@/main/orchestration/terminalStatus/terminalStatus';
import { type NotificationReceiver, PageMessenger } from '@/main/orchestration/pageMessenger';
import type { AccountService } from '@/main/remote/api/accountService';
import { createCurrentOrganizationReader } from '@/main/remote/api/currentOrganizationReader';
import type { RemoteSessionServices } from '@/main/remote/remoteSessionServices';
import { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import { SessionRegistry } from '@/main/sessionProvider/handler/sessionRegistry';
import type { TerminalManager } from '@/main/sessionProvider/handler/terminalManager';
import { isHandoff } from '@/main/sessions/logRecords';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { readCliSessionMessagesAsync } from '@/main/sessions/transcriptReaders';
import type { CredentialSource } from '@/shared/types/account';
import { isInTerminal } from '@/shared/utils/sessions';

export interface AcpCoreDeps {
  host: PlatformHost;
  sessionStore: SessionStore;
}

export type AcpCore = ReturnType<typeof createAcpCore>;

/** Creates the services that receive the agent's reports, without starting an agent. */
export function createAcpCore({
  host,
  sessionStore,
  unsentPrompts,
  nativeNotifications,
}: AcpCoreDeps & { unsentPrompts: UnsentPrompts; nativeNotifications?: NotificationReceiver }) {
  const sessionManager = new SessionManager(sessionStore, host.state, unsentPrompts);
  const sessionRegistry = new SessionRegistry();
  const pageMessenger = new PageMessenger({ nativeNotifications });
  const terminalAttention: TerminalAttention = new Map();
  const sessionStatusPolicy = createSessionStatusPolicy({
    updateStatus: (sessionId, patch) => sessionStore.updateStatus(sessionId, patch),
    clearNeedsInput: (sessionId) => sessionStore.clearNeedsInput(sessionId),
    onPromptArrived: (sessionId) => sessionManager.reopenChat(sessionId),
    isAttentionPending: (sessionId) => terminalAttention.has(sessionId),
  });
  const sessionCallbackDispatcher = new SessionCallbackDispatcher({
    registry: sessionRegistry,
    pageMessenger,
    sessionStore,
    sessionStatusPolicy,
  });
  const acpCallbacks = sessionCallbackDispatcher.createSessionCallbacks();
  return {
    sessionManager,
    sessionRegistry,
    pageMessenger,
    terminalAttention,
    sessionStatusPolicy,
    sessionCallbackDispatcher,
    acpCallbacks,
  };
}

export interface AcpHandlerDeps extends AcpCoreDeps, Pick<AcpCore, 'sessionRegistry' | 'pageMessenger'> {
  emit: Emit;
  configManager: ConfigManager;
  terminalManager: TerminalManager;
  account: AccountService;
  credentials: Required<CredentialSource>;
  remoteSessions: RemoteSessionServices;
  /** Called when the user has signed in or out, here or in a terminal. */
  onIdentityChanged(): void;
  /** Called when the agent has started or ended. */
  onReadiness(ready: boolean): void;
}

export function makeAcpHandler(deps: AcpHandlerDeps): AcpHandler {
  const { configManager, terminalManager, host, emit, sessionStore, sessionRegistry, pageMessenger } = deps;
  const { account, credentials, remoteSessions } = deps;
  const identityChanged = () => {
    credentials.invalidate();
    deps.onIdentityChanged();
  };
  const handler = new AcpHandler(configManager, terminalManager, host, {
    registry: sessionRegistry,
    sessionStore,
    remoteSessionAttach: remoteSessions.attach,
    isInTerminal: (sessionId) => {
      const session = sessionStore.findMetaSync(sessionId);
      return session !== undefined && isInTerminal(session);
    },
    onReadiness(ready) {
      deps.onReadiness(ready);
      emit({ type: 'acpReadiness', ready });
    },
    onRestarted: () =>
      emit({ type: 'harnessRestarted', restartGeneration: handler.restartGate.getRestartGeneration() }),
    onRestartFailed: (error) => emit({ type: 'harnessRestartFailed', error }),
    onRestartDeferred: (waitsFor) => emit({ type: 'harnessRestartDeferred', waitsFor }),
    // The agent's session that these commands came from no longer exists, so don't send them to a page that loads
    // later.
    onDiscoveryInvalidated: (cwd) => pageMessenger.clearAvailableCommands(cwd),
    onAuthenticationChanged: identityChanged,
    getCurrentOrganization: createCurrentOrganizationReader(account, credentials),
    createSessionStart: (handlerDeps) =>
      new SessionStartWorkflow(
        new LocalSessionCreator({
          ...handlerDeps,
          registry: sessionRegistry,
          onSessionLoaded: (sessionId, isStale) => reloadSessionAfterAcpLoad(emit, sessionStore, sessionId, isStale),
        }),
        new SessionStartDecisionResolver({ ...handlerDeps, sessionStore }),
        remoteSessions,
      ),
  });
  configManager.onConfigChanged(() => void handler.followConfig());
  // The user can also sign in or out in a terminal.
  handler.signIn.onAuthStatusChanged(identityChanged);
  return handler;
}

/**
 * Background commands of an earlier turn may have ended while their session was not loaded, so report their results
 * now.
 */
export async function reloadSessionAfterAcpLoad(
  emit: Emit,
  sessionStore: Pick<SessionStore, 'get'>,
  sessionId: string,
  isStale: () => boolean,
): Promise<void> {
  const session = await sessionStore.get(sessionId);
  if (!session?.acpSessionId || !session.cwd || isStale()) return;
  const { messages, backgroundSettles } = await readCliSessionMessagesAsync(session.cwd, session.acpSessionId);
  if (isStale()) return;
  for (const message of messages) {
    if (message.role !== 'tool' || !isHandoff(message)) continue;
    const toolCallId = message.tool_call_id;
    const settled = backgroundSettles.get(toolCallId);
    if (!settled) continue;
    const status = settled.isError ? 'failed' : 'completed';
    emit({ type: 'toolCallUpdate', sessionId, toolCallId, status, handoff: true, restored: true });
  }
}
