// Finds the session that an id refers to, and its provider. A session has two ids, the application's and the agent's.
// Each session in a remote workspace has its own provider; all others share the local agent.
import type {
  LocalSessionProvider,
  RemoteSessionProvider,
  SessionProvider,
  SessionState,
  SubagentContext,
} from '../types';
import type { SessionRegistry } from './sessionRegistry';

export class SessionBindings {
  /** Keyed by the agent's session id. */
  private readonly remoteProviders = new Map<string, RemoteSessionProvider>();

  constructor(
    private readonly registry: SessionRegistry,
    private readonly getProvider: () => LocalSessionProvider | null,
  ) {}

  // ---- By id

  /** Accepts either id. */
  getSessionState(id: string): SessionState | null {
    const matches = (state: SessionState) => state.id === id;
    return this.registry.lookupState(id) ?? this.registry.findTracked(matches) ?? this.registry.findRemote(matches);
  }

  /** Like `getSessionState`, but ignores sessions in remote workspaces. */
  getLocalSessionState(id: string): SessionState | null {
    return this.registry.getTracked(id) ?? this.registry.findTracked((state) => state.id === id);
  }

  resolveAcpSessionId(id: string): string | undefined {
    return this.getSessionState(id)?.acpSessionId;
  }

  /** Returns the session and its provider, or throws an error that begins with the name of the operation. */
  requireSession(operation: string, id: string, purpose: string): { acpSessionId: string; provider: SessionProvider } {
    const acpSessionId = this.resolveAcpSessionId(id);
    if (!acpSessionId) throw new Error(`${operation}: no active ACP session to ${purpose}`);
    return { acpSessionId, provider: this.requireProvider(operation, acpSessionId, id) };
  }

  // ---- Providers

  get allProviders(): SessionProvider[] {
    const local = this.getProvider();
    return [...(local ? [local] : []), ...this.remoteProviders.values()];
  }

  /** Returns the provider of the session's agent. */
  sessionProvider(acpSessionId: string): SessionProvider | null {
    return this.remoteProviders.get(acpSessionId) ?? this.getProvider();
  }

  requireProvider(operation: string, acpSessionId: string, id = acpSessionId): SessionProvider {
    const provider = this.sessionProvider(acpSessionId);
    if (!provider) throw new Error(`${operation}: no provider for session ${id}`);
    return provider;
  }

  remoteProvider(acpSessionId: string): RemoteSessionProvider | undefined {
    return this.remoteProviders.get(acpSessionId);
  }

  /** Accepts a subagent's id too. */
  isRemote(acpSessionId: string): boolean {
    return this.remoteProviders.has(this.findSubagentContext(acpSessionId)?.parentSessionId ?? acpSessionId);
  }

  /** Returns a remote session whose connection is open. */
  remoteTracked(acpSessionId: string): { state: SessionState; provider: RemoteSessionProvider } | null {
    const state = this.registry.getRemote(acpSessionId);
    const provider = this.remoteProviders.get(acpSessionId);
    return state && provider?.isRunning ? { state, provider } : null;
  }

  setRemote(state: SessionState, provider: RemoteSessionProvider): void {
    this.registry.setRemote(state.acpSessionId, state);
    this.remoteProviders.set(state.acpSessionId, provider);
  }

  /** A closed session gets a new provider when it is attached again. */
  forgetRemoteProvider(acpSessionId: string): void {
    this.remoteProviders.delete(acpSessionId);
  }

  // ---- Finding the session that a request of the agent belongs to (a subagent's requests belong to its parent)

  findSubagentContext(acpSessionId: string): SubagentContext | undefined {
    for (const provider of this.allProviders) {
      const context = provider.getSubagentContext(acpSessionId);
      if (context) return context;
    }
    return undefined;
  }

  requestingSessionId(acpSessionId: string): string | null {
    const own = this.registry.getSessionId(acpSessionId);
    if (own !== null) return own;
    const parent = this.findSubagentContext(acpSessionId)?.parentSessionId;
    return parent === undefined ? null : this.registry.getSessionId(parent);
  }

  getSessionCwd(acpSessionId: string): string | null {
    const own = this.registry.lookupState(acpSessionId)?.cwd;
    if (own !== undefined) return own;
    const subagent = this.findSubagentContext(acpSessionId);
    return subagent?.cwd ?? (subagent && this.registry.lookupState(subagent.parentSessionId)?.cwd) ?? null;
  }
}
