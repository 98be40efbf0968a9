// Puts scripted doubles in the place of the outside parties, where an environment variable names a control file. A
// packaged build ignores these variables, and the doubles are loaded only when one is set.
import { IS_PACKAGED } from '@/shared/constants/build';
import type { HttpTransport } from '../api/httpTransport';
import type { CommandRunner } from '../shell/remoteCommand';
import type { WebSocketFactory } from '../worker/workerSocket';

const controlFile = (variable: string, isPackaged: boolean): string | undefined =>
  (!isPackaged && process.env[variable]) || undefined;

/** In place of the network under the client of the Norvex web API. */
export function simulatedNorvexApi(isPackaged = IS_PACKAGED): HttpTransport | undefined {
  const control = controlFile('VEXEL_TEST_NORVEX_API_CONTROL', isPackaged);
  if (!control) return undefined;
  const transport = import('./norvexApi').then((module) => module.makeStubNorvexApiTransport(control));
  return async (url, request) => (await transport)(url, request);
}

export interface SimulatedWorkspaces {
  /** Of the worker's HTTP API. */
  transport: HttpTransport;
  exec: CommandRunner['exec'];
  webSocketFactory: Promise<WebSocketFactory>;
}

/** In place of everything inside a remote workspace, but for terminals. */
export function simulatedWorkspaces(isPackaged = IS_PACKAGED): SimulatedWorkspaces | undefined {
  const control = controlFile('VEXEL_TEST_REMOTE_SESSION_LIFECYCLE_CONTROL', isPackaged);
  if (!control) return undefined;
  const transport = import('./worker').then((module) => module.makeStubWorkerTransport(control));
  const shell = import('./shell').then((module) => module.makeStubRemoteShell(control));
  return {
    transport: async (url, request) => (await transport)(url, request),
    exec: async (workspaceId, command) => (await shell).exec(workspaceId, command),
    webSocketFactory: import('./workerSockets').then((module) => module.makeStubWorkerSocketFactory(control)),
  };
}
