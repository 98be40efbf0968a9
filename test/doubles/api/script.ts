// What the environment tells the double of the web API to do; see the README for each field.
import { readScriptFile } from '../frame';

export interface RouteScript {
  delayMs?: number;
  /** Answers when this gate is open. */
  gate?: string;
  /** Leaves the request unanswered, or stops in the middle of the body. */
  silent?: 'wholly' | 'in the body';
  /** Closes the connection, as a server that is down. */
  hangUp?: boolean;
  redirectTo?: string;
  status?: number;
  /** In place of the route's own answer; `text` is sent as it is. */
  json?: unknown;
  text?: string;
}

export interface ApiScript {
  /** By method and path as the table of routes has them; "*" stands for all others. */
  routes?: Record<string, RouteScript>;
  /** These have run out. */
  expiredTokens?: string[];
  /** The organization has so many connectors, each with a sign-in of its own. */
  connectors?: number;
  /** The user has so many more remote workspaces. */
  workspaces?: number;
  /** By the id of an OAuth app, in place of what its sign-in came to. */
  callerStates?: Record<string, string>;
  /** The person in the browser consents when this gate is open. */
  consentGate?: string;
  /** Where a connector's sign-in page lies. */
  authorizeOrigin?: string;
}

export interface RecordedRequest {
  method: string;
  /** With its query. */
  path: string;
  headers: Record<string, string | string[] | undefined>;
  body: string;
}

export const readScript = (): ApiScript => readScriptFile(process.env.VEXEL_API_SCRIPT);
