// Which session is meant, and which connection carries it. A session has two ids, the application's and the harness's;
// one in a remote workspace has a connection of its own, all others share the harness of this machine.
import type {
  LocalSessionProvider,
  RemoteSessionProvider,
  SessionProvider,
  SessionState,
  SubagentContext,
} from '../types';
import type { SessionRegistry } from './sessionRegistry';

export class SessionBindings {
  /** By the harness's session id. */
  private readonly remoteProviders = new Map<string, RemoteSessionProvider>();

  constructor(
    private readonly registry: SessionRegistry,
    private readonly getProvider: () => LocalSessionProvider | null,
  ) {}

  // ---- By id

  /** Takes either id. */
  getSessionState(id: string): SessionState | null {
    const matches = (state: SessionState) => state.id === id;
    return this.registry.lookupState(id) ?? this.registry.findTracked(matches) ?? this.registry.findRemote(matches);
  }

  /** The same, but never a session that runs in a remote workspace. */
  getLocalSessionState(id: string): SessionState | null {
    return this.registry.getTracked(id) ?? this.registry.findTracked((state) => state.id === id);
  }

  resolveAcpSessionId(id: string): string | undefined {
    return this.getSessionState(id)?.acpSessionId;
  }

  /** The session that an operation addresses and its provider; the errors begin with the operation's name. */
  requireSession(operation: string, id: string, purpose: string): { acpSessionId: string; provider: SessionProvider } {
    const acpSessionId = this.resolveAcpSessionId(id);
    if (!acpSessionId) throw new Error(`${operation}: no active ACP session to ${purpose}`);
    return { acpSessionId, provider: this.requireProvider(operation, acpSessionId, id) };
  }

  // ---- Connections

  get allProviders(): SessionProvider[] {
    const local = this.getProvider();
    return [...(local ? [local] : []), ...this.remoteProviders.values()];
  }

  /** The provider that carries the session. */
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

  /** Takes a subagent's id too. */
  isRemote(acpSessionId: string): boolean {
    return this.remoteProviders.has(this.findSubagentContext(acpSessionId)?.parentSessionId ?? acpSessionId);
  }

  /** A remote session with a live connection. */
  remoteTracked(acpSessionId: string): { state: SessionState; provider: RemoteSessionProvider } | null {
    const state = this.registry.getRemote(acpSessionId);
    const provider = this.remoteProviders.get(acpSessionId);
    return state && provider?.isRunning ? { state, provider } : null;
  }

  setRemote(state: SessionState, provider: RemoteSessionProvider): void {
    this.registry.setRemote(state.acpSessionId, state);
    this.remoteProviders.set(state.acpSessionId, provider);
  }

  /** A closed session gets another provider when it is attached again. */
  forgetRemoteProvider(acpSessionId: string): void {
    this.remoteProviders.delete(acpSessionId);
  }

  // ---- Where a request of the harness belongs: a subagent's session to its parent's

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
