// Lists the organization's connectors, and updates the agent to match the list, because connections can also change in
// the vendor's console or on another machine.
import { backoffLadder } from '@/main/core/backoffLadder';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isNorvexApiError, isOutage } from '@/main/remote/api/norvexApiError';
import type { OrgConnectorFailure, OrgConnectorsResult, OrgConnectorSummary } from '@/shared/mcp/connectors';
import type { Organization } from '@/shared/types/account';
import type { OrgConnectorSurface } from './connectorSurface';
import type { GatewayEntryManager } from './gatewayEntry';
import type { OrgGatewayClient } from './orgGatewayClient';

const log = createLogger('orgConnectors');

const RETRY_BASE_MS = 5000;
const RETRY_MAX_MS = 5 * 60_000;

export const NO_ORGANIZATION = {
  status: 'error',
  kind: 'no-organization',
  message: 'no organization resolved for the current API key',
} as const;

export interface OrgConnectorsDeps {
  client: Pick<OrgGatewayClient, 'listOrgConnectors'>;
  resolveOrganization(): Promise<Organization | undefined>;
  gatewayEntry: Pick<GatewayEntryManager, 'reconcile' | 'removeForeign'>;
  /** Whether the user is connecting or disconnecting a connector. */
  flowInFlight(): boolean;
  connectorSurface: OrgConnectorSurface;
  notifyError(message: string): void;
}

export const isConnected = ({ callerState }: Pick<OrgConnectorSummary, 'callerState'>): boolean =>
  callerState === 'CONNECTION_STATE_CONNECTED';

export class OrgConnectorsService {
  private lastRead = 0;
  private following: Promise<void> | undefined;
  private readonly retryDelays = backoffLadder(RETRY_BASE_MS, RETRY_MAX_MS);
  private retryTimer: NodeJS.Timeout | undefined;
  /** Aborted when the user changes, so that nothing is repeated for the previous one. */
  private retries = new AbortController();

  constructor(private readonly deps: OrgConnectorsDeps) {}

  async listOrgConnectors(): Promise<OrgConnectorsResult> {
    try {
      return await this.readConnectors();
    } catch (error) {
      if (!isNorvexApiError(error)) throw error;
      return { status: 'error', kind: error.kind, message: error.message };
    }
  }

  private async readConnectors(): Promise<OrgConnectorsResult> {
    const { client, resolveOrganization, flowInFlight } = this.deps;
    const organization = await resolveOrganization();
    if (!organization) return NO_ORGANIZATION;
    const wasInFlight = flowInFlight();
    const read = ++this.lastRead;
    const connectors = await client.listOrgConnectors(organization.id);
    // Don't update the agent if this list may be outdated. While a connector is being connected or disconnected, the
    // list may not contain the result yet, and that flow updates the agent itself. A later read also replaces this one.
    if (wasInFlight || flowInFlight() || read !== this.lastRead) return { status: 'ok', connectors };
    const activationError = await this.reconcileGatewayEntry(connectors);
    return { status: 'ok', connectors, ...(activationError && { activationError }) };
  }

  /**
   * Makes the agent's configuration match the list. The agent reloads its tools only if something has changed for it.
   */
  async reconcileGatewayEntry(connectors: readonly OrgConnectorSummary[]): Promise<OrgConnectorFailure | undefined> {
    const { gatewayEntry, connectorSurface } = this.deps;
    const connectedIds = connectors.filter(isConnected).map(({ id }) => id);
    try {
      const result = await gatewayEntry.reconcile(connectedIds.length > 0);
      if (result.status === 'error') {
        const { kind, message } = result;
        log.error(`gateway entry reconcile failed: ${kind}: ${message}`);
        return { kind, message };
      }
      const isNewSurface = connectorSurface.update(connectedIds);
      if (result.changed || isNewSurface) await connectorSurface.reload();
      return undefined;
    } catch (error) {
      log.error('gateway entry reconcile failed', error);
      return { kind: 'unknown', message: errorMessage(error) };
    }
  }

  /**
   * Called after every sign-in and sign-out. Gives the agent the connectors of the current user, and removes access of
   * the previous one. Never rejects.
   */
  followIdentity(): Promise<void> {
    // One sign-in or sign-out can be reported twice in a row. Combine both, so that the user sees only one error.
    this.following ??= Promise.resolve().then(() => {
      this.following = undefined;
      return this.followIdentityNow();
    });
    return this.following;
  }

  private async followIdentityNow(): Promise<void> {
    this.dispose();
    this.retries = new AbortController();
    this.retryDelays.reset();
    await this.addConnectors(this.retries.signal);
    try {
      // If the connectors could be listed, the entry is already correct, and this changes nothing.
      const result = await this.deps.gatewayEntry.removeForeign();
      if (result.status === 'error') throw new Error(result.message);
      if (result.changed) await this.deps.connectorSurface.reload();
    } catch (error) {
      log.error('could not remove the gateway entry of the previous account', error);
      this.deps.notifyError(
        `The agent may still have access to your organization's connectors: ${errorMessage(error)}`,
      );
    }
  }

  /** If the web API doesn't respond, tries again in the background until it does. */
  private async addConnectors(signal: AbortSignal): Promise<void> {
    try {
      await this.readConnectors();
    } catch (error) {
      if (!isNorvexApiError(error))
        return log.error('could not list the connectors after a sign-in or sign-out', error);
      log.info(`could not list the connectors after a sign-in or sign-out: ${error.kind}`);
      if (signal.aborted || !isOutage(error)) return;
      this.retryTimer = setTimeout(() => void this.addConnectors(signal), this.retryDelays.next()).unref();
    }
  }

  dispose(): void {
    this.retries.abort();
    clearTimeout(this.retryTimer);
  }
}
