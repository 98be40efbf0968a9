// Connects and disconnects the organization's connectors: first at the gateway, then in the agent's MCP configuration,
// and finally in the running agent.
import { errorMessage } from '@/main/core/errors';
import { isNorvexApiError } from '@/main/remote/api/norvexApiError';
import type { OrgConnectorActionResult, OrgConnectorSummary } from '@/shared/mcp/connectors';
import type { Organization } from '@/shared/types/account';
import type { OrgConnectorSurface } from './connectorSurface';
import type { GatewayEntryManager } from './gatewayEntry';
import { createOrgConnectorSignIn, type OrgConnectorSignInDeps } from './orgConnectorSignIn';
import { isConnected, NO_ORGANIZATION } from './orgConnectorsService';
import type { OrgGatewayClient } from './orgGatewayClient';

type Failure = Extract<OrgConnectorActionResult, { status: 'error' }>;

const failure = (kind: string, message: string): Failure => ({ status: 'error', kind, message });

export interface OrgConnectorFlowDeps extends Omit<OrgConnectorSignInDeps, 'client'> {
  client: OrgGatewayClient;
  resolveOrganization(): Promise<Organization | undefined>;
  gatewayEntry: Pick<GatewayEntryManager, 'ensure' | 'remove'>;
  connectorSurface: OrgConnectorSurface;
}

/** The state at the time of the user's action. */
interface FlowContext {
  organization: Organization;
  connectors: OrgConnectorSummary[];
  row: OrgConnectorSummary;
}

export class OrgConnectorFlowService {
  private readonly running = new Set<string>();
  private readonly signIn: ReturnType<typeof createOrgConnectorSignIn>;

  constructor(private readonly deps: OrgConnectorFlowDeps) {
    this.signIn = createOrgConnectorSignIn(deps);
  }

  hasFlowInFlight(): boolean {
    return this.running.size > 0;
  }

  handleCallbackUrl(url: string): boolean {
    return this.signIn.handleCallbackUrl(url);
  }

  /** Called when the user has signed in or out. */
  abandonSignIns(): void {
    this.signIn.abandon();
  }

  /** Takes as long as the user needs in the browser. */
  connectOrgConnector(id: string): Promise<OrgConnectorActionResult> {
    const busy = 'a sign-in flow is already running for this connector';
    return this.runExclusively(id, busy, async ({ organization, row }) => {
      if (!isConnected(row)) {
        const outcome = await this.signIn.run(organization.id, row);
        if (outcome.status === 'error') return outcome;
      }
      const entry = await this.deps.gatewayEntry.ensure();
      return entry.status === 'error' ? entry : this.reloadHarness();
    });
  }

  /** Also disconnects the connectors that share its sign-in. */
  disconnectOrgConnector(id: string): Promise<OrgConnectorActionResult> {
    const busy = 'a sign-in flow is still running for this connector';
    return this.runExclusively(id, busy, async ({ organization, connectors, row }) => {
      await this.deps.client.disconnectOAuthApp(organization.id, row.oauthAppId);
      const isLast = !connectors.some((other) => other.oauthAppId !== row.oauthAppId && isConnected(other));
      const entry = isLast ? await this.deps.gatewayEntry.remove() : undefined;
      return entry?.status === 'error' ? entry : this.reloadHarness();
    });
  }

  private async runExclusively(
    id: string,
    busy: string,
    act: (context: FlowContext) => Promise<OrgConnectorActionResult>,
  ): Promise<OrgConnectorActionResult> {
    if (this.running.has(id)) return failure('flow-in-progress', busy);
    this.running.add(id);
    try {
      const context = await this.resolveContext(id);
      return 'status' in context ? context : await act(context);
    } catch (error) {
      return failure(isNorvexApiError(error) ? error.kind : 'unknown', errorMessage(error));
    } finally {
      this.running.delete(id);
    }
  }

  private async resolveContext(id: string): Promise<FlowContext | Failure> {
    const organization = await this.deps.resolveOrganization();
    if (!organization) return NO_ORGANIZATION;
    const connectors = await this.deps.client.listOrgConnectors(organization.id);
    const row = connectors.find((connector) => connector.id === id);
    return row
      ? { organization, connectors, row }
      : failure('not-found', 'the connector no longer exists in the organization');
  }

  private async reloadHarness(): Promise<OrgConnectorActionResult> {
    const { connectorSurface } = this.deps;
    connectorSurface.invalidate();
    await connectorSurface.reload();
    return { status: 'ok' };
  }
}
