// Connectors as the page knows them: those that come with the application, and those of the user's organization.
import type { HarnessMcpConfigView, HarnessReloadResult } from './config';

/** Who signs the user in: commands of the connector's own, the harness, or nobody. */
export type ConnectorAuthMode = 'server-managed' | 'harness-managed' | 'none';

export interface ConnectorCatalogView {
  id: string;
  name: string;
  tagline: string;
  description: string;
  /** Shown before the user connects it. */
  setupNote?: string;
  /** Behind its logo. */
  brandColor: string;
  /** Where the id of its server differs from the usual one (`connectorServerId`). */
  serverId?: string;
  authMode: ConnectorAuthMode;
  hasAuthCommand: boolean;
}

export type ConnectorOperationResult =
  | { status: 'applied'; reload: HarnessReloadResult; view: HarnessMcpConfigView }
  | { status: 'conflict'; view: HarnessMcpConfigView }
  | { status: 'error'; error: string };

/** How far a sign-in has come; the error is the reason of a failure, where there is one. */
export interface ConnectorAuthState {
  status: 'authenticating' | 'authenticated' | 'failed' | 'timeout' | 'cancelled';
  error?: string;
}

/** How a sign-out ended. */
export interface ConnectorForgetState {
  status: 'forgotten' | 'failed';
  error?: string;
}

/** What the organization's gateway says of the user's own sign-in. */
export type OrgConnectorCallerState =
  | 'CONNECTION_STATE_CONNECTED'
  | 'CONNECTION_STATE_DISCONNECTED'
  | 'CONNECTION_STATE_UNSPECIFIED'
  | 'CONNECTION_STATE_ERROR';

export interface OrgConnectorSummary {
  id: string;
  name: string;
  serverUri: string;
  /** Connectors with the same one share their sign-in. */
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
      /** The agent could not be given the connectors' tools. */
      activationError?: OrgConnectorFailure;
    }
  | ({ status: 'error' } & OrgConnectorFailure);

export type OrgConnectorActionResult = { status: 'ok' } | ({ status: 'error' } & OrgConnectorFailure);
