// Connectors as the page sees them: those included in the application, and those of the user's organization.
import type { HarnessMcpConfigView, HarnessReloadResult } from './config';

/** What signs the user in: the connector's own commands, the agent, or nothing. */
export type ConnectorAuthMode = 'server-managed' | 'harness-managed' | 'none';

export interface ConnectorCatalogView {
  id: string;
  name: string;
  tagline: string;
  description: string;
  /** Shown before the user connects the connector. */
  setupNote?: string;
  /** Background colour of the logo. */
  brandColor: string;
  /** Set if the id of the connector's server differs from the usual one (`connectorServerId`). */
  serverId?: string;
  authMode: ConnectorAuthMode;
  hasAuthCommand: boolean;
}

export type ConnectorOperationResult =
  | { status: 'applied'; reload: HarnessReloadResult; view: HarnessMcpConfigView }
  | { status: 'conflict'; view: HarnessMcpConfigView }
  | { status: 'error'; error: string };

/** Progress of a sign-in. `error` is the reason for a failure, if known. */
export interface ConnectorAuthState {
  status: 'authenticating' | 'authenticated' | 'failed' | 'timeout' | 'cancelled';
  error?: string;
}

/** Result of a sign-out. */
export interface ConnectorForgetState {
  status: 'forgotten' | 'failed';
  error?: string;
}

/** The state of the user's own sign-in, as reported by the organization's gateway. */
export type OrgConnectorCallerState =
  | 'CONNECTION_STATE_CONNECTED'
  | 'CONNECTION_STATE_DISCONNECTED'
  | 'CONNECTION_STATE_UNSPECIFIED'
  | 'CONNECTION_STATE_ERROR';

export interface OrgConnectorSummary {
  id: string;
  name: string;
  serverUri: string;
  /** Connectors with the same id share their sign-in. */
  oauthAppId: string;
  appName: string;
  callerState: OrgConnectorCallerState;
}

export interface OrgConnectorFailure {
  kind: string;
  message: string;
}

export type OrgConnectorsResult =
  | {
      status: 'ok';
      connectors: OrgConnectorSummary[];
      /** Set if the connectors' tools could not be made available to the agent. */
      activationError?: OrgConnectorFailure;
    }
  | ({ status: 'error' } & OrgConnectorFailure);

export type OrgConnectorActionResult = { status: 'ok' } | ({ status: 'error' } & OrgConnectorFailure);
