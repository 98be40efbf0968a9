// Applies the user's auto-memory preference to a newly bound chat, unless the organization or the chat itself has a
// setting. In the vendor's own organization, which takes part in a pilot, choosing "on" works even where memory is off
// by default.
import { createLogger } from '@/main/core/logging';
import { isDefaultOffResource, isOrgForcedOn } from '@/shared/acp/resources';
import type { ListResourcesResult } from '@/shared/acp/results';
import { MEMORY_RESOURCE_ID } from '@/shared/constants/app';
import { NORVEX_ORG_ID } from '@/shared/constants/build';
import type { Organization } from '@/shared/types/account';
import type { SessionProvider } from '../types';
import type { SessionBindings } from './sessionBindings';

const log = createLogger('acpHandler');
const TOPIC = 'chat memory default:';

/** After this time the pilot no longer turns memory on, because the chat may already have started without it. */
const PILOT_ORGANIZATION_READ_TIMEOUT_MS = 2000;

const NOT_APPLIED =
  'Auto-memory could not be applied to this conversation — the chat preference had no effect this time. ' +
  'Check Settings → Chat.';

type MemoryAccess = 'forced-on' | 'available' | 'not-enabled' | 'pilot-override';

export interface ChatMemoryDeps {
  bindings: Pick<SessionBindings, 'resolveAcpSessionId' | 'requireProvider'>;
  /** Returns undefined if the user hasn't chosen. */
  getPreference(): boolean | undefined;
  listResources(): Promise<ListResourcesResult>;
  getCurrentOrganization?(): Promise<Organization | undefined>;
  warn(message: string): void;
}

export class ChatMemory {
  constructor(private readonly deps: ChatMemoryDeps) {}

  /** Never rejects. Accepts either id. */
  async applyChatMemoryDefault(id: string): Promise<void> {
    try {
      await this.push(id);
    } catch (error) {
      log.warn({ sessionId: id }, `${TOPIC} failed to apply`, error);
      if (this.deps.getPreference() !== undefined && this.isBound(id)) this.deps.warn(NOT_APPLIED);
    }
  }

  private async push(id: string): Promise<void> {
    const stop = (reason: string) => log.info({ sessionId: id }, `${TOPIC} ${reason}`);
    const preference = this.deps.getPreference();
    const wanted = preference ?? true;
    const deadline = Date.now() + PILOT_ORGANIZATION_READ_TIMEOUT_MS;

    const access = await this.resolveMemoryResourceAccess(preference === true, deadline);
    if (access === 'forced-on') return stop('organization forces memory on — nothing to apply');
    if (access === 'not-enabled') return stop('memory resource not enabled — skipped');
    const isPilot = access === 'pilot-override';

    const status = await this.inSession('getMemoryStatus', id, (provider, acpId) => provider.getMemoryStatus(acpId));
    if (!status.supported) return stop('memory control unsupported on this runtime — skipped');
    if (!status.canToggle || !(status.featureEnabled || isPilot)) {
      const reason = 'runtime cannot apply the default (no toggle or feature off) — skipped';
      return log.warn({ sessionId: id }, `${TOPIC} ${reason}`);
    }
    if (typeof status.sessionOverride === 'boolean') {
      return stop(`explicit session override (${status.sessionOverride}) present — respected`);
    }
    if (status.sessionActive === wanted) return;
    if (!this.isBound(id)) return stop('session no longer bound — dropped');
    if (isPilot && !(await this.isPilotOrganization())) {
      return stop('pilot organization no longer current at the write — dropped');
    }
    if (isPilot && Date.now() >= deadline) return stop('startup deadline passed before the pilot write — dropped');
    await this.inSession('setMemoryEnabled', id, (provider, acpId) => provider.setMemoryEnabled(acpId, wanted));
  }

  /** If the list of resources can't be read, the session's own status decides. */
  private async resolveMemoryResourceAccess(pilotOptIn: boolean, deadline: number): Promise<MemoryAccess> {
    const overview = await this.deps.listResources().catch((error: unknown) => {
      log.warn(`${TOPIC} resource overview read failed — continuing on memory_status`, error);
    });
    if (!overview?.supported) return 'available';
    const resource = overview.resources.find(({ id }) => id === MEMORY_RESOURCE_ID);
    if (isOrgForcedOn(resource)) return 'forced-on';
    if (resource?.enabled) return 'available';
    const isPilot = pilotOptIn && isDefaultOffResource(resource) && (await this.isPilotOrganization());
    return isPilot && Date.now() < deadline ? 'pilot-override' : 'not-enabled';
  }

  private async isPilotOrganization(): Promise<boolean> {
    if (NORVEX_ORG_ID === '') return false;
    // If the organization can't be read, assume that it isn't the vendor's.
    const organization = await this.deps.getCurrentOrganization?.().catch(() => undefined);
    return organization?.id === NORVEX_ORG_ID;
  }

  private isBound(id: string): boolean {
    return this.deps.bindings.resolveAcpSessionId(id) !== undefined;
  }

  /** Looks the session up for each call, because it may have been unbound since the last one. */
  private inSession<T>(
    operation: string,
    id: string,
    step: (provider: SessionProvider, acpSessionId: string) => Promise<T>,
  ): Promise<T> {
    const { bindings } = this.deps;
    const acpSessionId = bindings.resolveAcpSessionId(id);
    if (!acpSessionId) throw new Error(`${operation}: no active ACP session for ${id}`);
    return step(bindings.requireProvider(operation, acpSessionId, id), acpSessionId);
  }
}
