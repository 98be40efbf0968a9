// One plain session of the harness for each folder, never prompted: from it the application learns the models,
// permission modes and commands that the harness offers there before any conversation exists.
import { createLogger } from '../core/logging';
import type { SessionRegistry } from '../orchestration/sessionRegistry';
import { createOrLoadSession } from './sessionState';
import type { LocalSessionProvider, SessionState } from './types';

const log = createLogger('acpHandler');

export interface DiscoverySessionsDeps {
  registry: SessionRegistry;
  getOrCreateProvider(): LocalSessionProvider;
  /** The running provider; never creates one. */
  getProvider(): LocalSessionProvider | null;
  /** Grows whenever the harnesses are stopped. */
  generation(): number;
  onDiscoveryInvalidated?(cwd?: string): void;
}

export class DiscoverySessions {
  constructor(private readonly deps: DiscoverySessionsDeps) {}

  /** The folder's session, created on first need; null when its harness was stopped or its user changed meanwhile. */
  async ensure(cwd: string): Promise<SessionState | null> {
    const { registry } = this.deps;
    // First of all: a changed configuration drops what the old harness offered.
    const provider = this.deps.getOrCreateProvider();
    const known = registry.getDiscovery(cwd);
    if (known) return known;
    const inFlight = registry.getDiscoveryPromise(cwd);
    if (inFlight) return inFlight;
    const creation: Promise<SessionState | null> = this.create(provider, cwd, () => registry.getDiscoveryPromise(cwd) === creation);
    registry.setDiscoveryPromise(cwd, creation);
    return creation;
  }

  /** Drops the folder's session, for a folder that the application no longer works in. */
  dispose(cwd: string): void {
    const { registry, onDiscoveryInvalidated } = this.deps;
    const known = registry.getDiscovery(cwd);
    if (known) {
      log.info({ acpSessionId: known.acpSessionId }, `discovery session disposed (cwd ${cwd})`);
      this.closeAgainstHarnessQuietly(known.acpSessionId);
    }
    registry.deleteDiscovery(cwd);
    registry.deleteDiscoveryPromise(cwd);
    onDiscoveryInvalidated?.(cwd);
  }

  private closeAgainstHarnessQuietly(acpSessionId: string): void {
    this.deps.getProvider()?.closeSession(acpSessionId).catch((error: unknown) => {
      log.warn({ acpSessionId }, 'failed to close stale discovery session after auth transition', error);
    });
  }

  private async create(provider: LocalSessionProvider, cwd: string, isCurrent: () => boolean): Promise<SessionState | null> {
    const { registry } = this.deps;
    const generation = this.deps.generation();
    const startedAt = performance.now();
    let state: SessionState;
    try {
      state = await createOrLoadSession(provider, { cwd });
    } catch (error) {
      if (isCurrent()) registry.deleteDiscoveryPromise(cwd);
      throw error;
    }
    const { acpSessionId } = state;
    if (generation !== this.deps.generation()) {
      log.info(`discovery session created after disposal (gen ${generation} != ${this.deps.generation()}) — discarding`);
      return null;
    }
    if (!isCurrent()) {
      this.closeAgainstHarnessQuietly(acpSessionId);
      log.info({ acpSessionId }, 'discarding discovery session resolved after auth transition');
      return null;
    }
    registry.setDiscovery(cwd, state);
    registry.deleteDiscoveryPromise(cwd);
    log.info({ acpSessionId }, `discovery session ready in ${Math.round(performance.now() - startedAt)}ms (cwd ${cwd})`);
    return state;
  }
}
