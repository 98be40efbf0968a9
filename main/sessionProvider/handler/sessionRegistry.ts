// All sessions that are bound to an agent: their conversation is open there. The keys are the agent's session ids. There
// are three groups, each in the order in which the sessions were added: local sessions, sessions in remote workspaces,
// and one discovery session for each folder.
import { homedir } from 'node:os';
import { createLogger } from '@/main/core/logging';
import type { SessionState } from '../types';

const log = createLogger('SessionRegistry');

type Matches = (state: SessionState) => boolean;
type Start = Promise<SessionState | null>;

export class SessionRegistry {
  private readonly tracked = new Map<string, SessionState>();
  private readonly inFlight = new Map<string, Start>();
  /** Separate from `tracked`, because the code that uses `tracked` expects only local sessions. */
  private readonly remote = new Map<string, SessionState>();
  /** Keyed by folder. */
  private readonly discovery = new Map<string, SessionState>();
  private readonly discoveryPromises = new Map<string, Start>();
  private readonly bindingListeners = new Set<(acpSessionId: string) => void>();
  private readonly clearedListeners = new Set<() => void>();

  /** Calls the listener with the agent's session id when a session is bound, before the binding code continues. */
  onBinding(listener: (acpSessionId: string) => void): () => void {
    this.bindingListeners.add(listener);
    return () => void this.bindingListeners.delete(listener);
  }

  onCleared(listener: () => void): () => void {
    this.clearedListeners.add(listener);
    return () => void this.clearedListeners.delete(listener);
  }

  private publishBinding(acpSessionId: string): void {
    for (const listener of this.bindingListeners) {
      guarded('binding', () => listener(acpSessionId));
    }
  }

  // ---- Local sessions

  getTracked(acpSessionId: string): SessionState | null {
    return this.tracked.get(acpSessionId) ?? null;
  }

  setTracked(acpSessionId: string, state: SessionState): void {
    this.tracked.set(acpSessionId, state);
    this.publishBinding(acpSessionId);
  }

  deleteTracked(acpSessionId: string): void {
    this.tracked.delete(acpSessionId);
  }

  findTracked(matches: Matches): SessionState | null {
    return first(this.tracked, matches);
  }

  trackedCount(): number {
    return this.tracked.size;
  }

  trackedIds(): string[] {
    return [...this.tracked.keys()];
  }

  /** The key is the agent's session id or, if there is none yet, the application's. */
  getInFlight(key: string): Start | null {
    return this.inFlight.get(key) ?? null;
  }

  setInFlight(key: string, start: Start): void {
    this.inFlight.set(key, start);
  }

  deleteInFlight(key: string): void {
    this.inFlight.delete(key);
  }

  inFlightCount(): number {
    return this.inFlight.size;
  }

  // ---- Sessions in remote workspaces

  getRemote(acpSessionId: string): SessionState | null {
    return this.remote.get(acpSessionId) ?? null;
  }

  setRemote(acpSessionId: string, state: SessionState): void {
    this.remote.set(acpSessionId, state);
    this.publishBinding(acpSessionId);
  }

  deleteRemote(acpSessionId: string): void {
    this.remote.delete(acpSessionId);
  }

  remoteIds(): string[] {
    return [...this.remote.keys()];
  }

  findRemote(matches: Matches): SessionState | null {
    return first(this.remote, matches);
  }

  // ---- Discovery sessions

  getDiscovery(cwd: string): SessionState | null {
    return this.discovery.get(cwd) ?? null;
  }

  setDiscovery(cwd: string, state: SessionState): void {
    this.discovery.set(cwd, state);
    this.publishBinding(state.acpSessionId);
  }

  deleteDiscovery(cwd: string): void {
    this.discovery.delete(cwd);
  }

  forEachDiscovery(visit: (state: SessionState, cwd: string) => void): void {
    this.discovery.forEach(visit);
  }

  clearDiscovery(): void {
    this.discovery.clear();
    this.discoveryPromises.clear();
  }

  getDiscoveryPromise(cwd: string): Start | null {
    return this.discoveryPromises.get(cwd) ?? null;
  }

  setDiscoveryPromise(cwd: string, creation: Start): void {
    this.discoveryPromises.set(cwd, creation);
  }

  deleteDiscoveryPromise(cwd: string): void {
    this.discoveryPromises.delete(cwd);
  }

  /** Returns the folder whose discovery session has this id. */
  getDiscoveryCwd(acpSessionId: string): string | null {
    for (const [cwd, state] of this.discovery) {
      if (state.acpSessionId === acpSessionId) return cwd;
    }
    return null;
  }

  isDiscoverySession(acpSessionId: string): boolean {
    return this.getDiscoveryCwd(acpSessionId) !== null;
  }

  /** Only the home folder's discovery session determines the options of the whole application. */
  isGlobalCatalogWriter(acpSessionId: string): boolean {
    return this.getDiscoveryCwd(acpSessionId) === homedir();
  }

  isDiscoverySessionInitialized(): boolean {
    return this.discovery.size > 0;
  }

  // ---- Lookups in several groups

  lookupState(acpSessionId: string): SessionState | null {
    return this.getTracked(acpSessionId) ?? this.getRemote(acpSessionId);
  }

  /** Returns the application's session id. */
  getSessionId(acpSessionId: string): string | null {
    return this.lookupState(acpSessionId)?.id ?? null;
  }

  /** Forgets the sessions of the local agent. Remote sessions stay, because they have their own agents. */
  clearAll(): void {
    this.tracked.clear();
    this.inFlight.clear();
    this.clearDiscovery();
    for (const listener of this.clearedListeners) guarded('cleared', listener);
  }
}

function first(states: Map<string, SessionState>, matches: Matches): SessionState | null {
  for (const state of states.values()) {
    if (matches(state)) return state;
  }
  return null;
}

/** If one listener throws, the others must still be called. */
function guarded(what: string, notify: () => void): void {
  try {
    notify();
  } catch (error) {
    log.warn(`[SessionRegistry] ${what} listener threw; continuing`, error);
  }
}
