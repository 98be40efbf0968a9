// Replaces external services with scripted test doubles if an environment variable names a control file. Packaged
// builds ignore these variables, and the doubles are only loaded if one is set.
import { IS_PACKAGED } from '@/shared/constants/build';
import type { HttpTransport } from '../api/httpTransport';
import type { CommandRunner } from '../shell/remoteCommand';
import type { WebSocketFactory } from '../worker/workerSocket';

const controlFile = (variable: string, isPackaged: boolean): string | undefined =>
  (!isPackaged && process.env[variable]) || undefined;

/** Replaces the network connection of the Norvex web API's client. */
export function simulatedNorvexApi(isPackaged = IS_PACKAGED): HttpTransport | undefined {
  const control = controlFile('VEXEL_TEST_NORVEX_API_CONTROL', isPackaged);
  if (!control) return undefined;
  const transport = import('./norvexApi').then((module) => module.makeStubNorvexApiTransport(control));
  return async (url, request) => (await transport)(url, request);
}

export interface SimulatedWorkspaces {
  /** Replaces the network connection to the worker's HTTP API. */
  transport: HttpTransport;
  exec: CommandRunner['exec'];
  webSocketFactory: Promise<WebSocketFactory>;
}

/** Replaces everything inside a remote workspace, except terminals. */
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
