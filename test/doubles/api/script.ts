// The settings of the web API's double, which come from the environment.
import { readScriptFile } from '../frame';

export interface RouteScript {
  delayMs?: number;
  /** Delays the response until this gate is open. */
  gate?: string;
  /** Never responds, or stops in the middle of the body. */
  silent?: 'wholly' | 'in the body';
  /** Sends a body that never ends. */
  endless?: boolean;
  /** Closes the connection, like a server that is down. */
  hangUp?: boolean;
  redirectTo?: string;
  status?: number;
  /** Replaces the route's own response; `text` is sent unchanged. */
  json?: unknown;
  text?: string;
}

export interface ApiScript {
  /** By method and path, as in the table of routes. "*" applies to all others. */
  routes?: Record<string, RouteScript>;
  /** Tokens that have expired. */
  expiredTokens?: string[];
  /** The organization has this many connectors, each with its own sign-in. */
  connectors?: number;
  /** The user has this many additional remote workspaces. */
  workspaces?: number;
  /** By the id of an OAuth app: replaces the state of its sign-in. */
  callerStates?: Record<string, string>;
  /** The user consents in the browser when this gate is open. */
  consentGate?: string;
  /** The address of the sign-in pages of connectors. */
  authorizeOrigin?: string;
}

export interface RecordedRequest {
  method: string;
  /** Includes the query. */
  path: string;
  headers: Record<string, string | string[] | undefined>;
  body: string;
}

export const readScript = (): ApiScript => readScriptFile(process.env.VEXEL_API_SCRIPT);
