// Keeps one plain session of the agent for each folder, which never gets a prompt. It tells the application which
// models, permission modes and commands the agent offers there before a conversation exists.
import { createLogger } from '@/main/core/logging';
import type { LocalSessionProvider, SessionState } from '../types';
import type { LocalHarness } from './localHarness';
import type { SessionRegistry } from './sessionRegistry';
import { createOrLoadSession } from './sessionState';

const log = createLogger('acpHandler');

export interface DiscoverySessionsDeps {
  registry: SessionRegistry;
  harness: Pick<LocalHarness, 'getOrCreateProvider' | 'getProvider' | 'generation'>;
  onDiscoveryInvalidated?(cwd?: string): void;
}

export class DiscoverySessions {
  constructor(private readonly deps: DiscoverySessionsDeps) {}

  /** Returns the folder's session, created if necessary, or null if the agent was stopped or the user changed. */
  async ensure(cwd: string): Promise<SessionState | null> {
    const { registry } = this.deps;
    const known = registry.getDiscovery(cwd);
    if (known) return known;
    const inFlight = registry.getDiscoveryPromise(cwd);
    if (inFlight) return inFlight;
    const provider = this.deps.harness.getOrCreateProvider();
    const isCurrent = () => registry.getDiscoveryPromise(cwd) === creation;
    const creation: Promise<SessionState | null> = this.create(provider, cwd, isCurrent);
    registry.setDiscoveryPromise(cwd, creation);
    return creation;
  }

  /** Drops the session of a folder that the application no longer uses. */
  dispose(cwd: string): void {
    const { registry, onDiscoveryInvalidated } = this.deps;
    const known = registry.getDiscovery(cwd);
    if (known) {
      log.info({ acpSessionId: known.acpSessionId, cwd }, 'discovery session disposed');
      this.closeAgainstHarnessQuietly(known.acpSessionId);
    }
    registry.deleteDiscovery(cwd);
    registry.deleteDiscoveryPromise(cwd);
    onDiscoveryInvalidated?.(cwd);
  }

  /** Drops the sessions of all folders, because another user may get other models and commands. */
  invalidateAll(): void {
    const { registry, onDiscoveryInvalidated } = this.deps;
    registry.forEachDiscovery(({ acpSessionId }, cwd) => {
      log.info({ acpSessionId, cwd }, 'discovery session invalidated by auth transition');
      this.closeAgainstHarnessQuietly(acpSessionId);
    });
    registry.clearDiscovery();
    onDiscoveryInvalidated?.();
  }

  private closeAgainstHarnessQuietly(acpSessionId: string): void {
    this.deps.harness
      .getProvider()
      ?.closeSession(acpSessionId)
      .catch((error: unknown) => {
        log.warn({ acpSessionId }, 'failed to close stale discovery session after auth transition', error);
      });
  }

  private async create(
    provider: LocalSessionProvider,
    cwd: string,
    isCurrent: () => boolean,
  ): Promise<SessionState | null> {
    const { registry, harness } = this.deps;
    const { generation } = harness;
    const startedAt = performance.now();
    let state: SessionState;
    try {
      state = await createOrLoadSession(provider, { cwd });
    } catch (error) {
      if (isCurrent()) registry.deleteDiscoveryPromise(cwd);
      throw error;
    }
    const { acpSessionId } = state;
    if (generation !== harness.generation) {
      log.info(`discovery session created after disposal (gen ${generation} != ${harness.generation}) — discarding`);
      return null;
    }
    if (!isCurrent()) {
      this.closeAgainstHarnessQuietly(acpSessionId);
      log.info({ acpSessionId }, 'discarding discovery session resolved after auth transition');
      return null;
    }
    registry.setDiscovery(cwd, state);
    registry.deleteDiscoveryPromise(cwd);
    log.info({ acpSessionId, cwd }, `discovery session ready in ${Math.round(performance.now() - startedAt)}ms`);
    return state;
  }
}
