// Opens a connection to a program in a remote workspace: resolves the address, gets a new token, opens the worker's SSH
// endpoint (the "door"), logs in and starts the program. Each program has its own connection, which lasts until its
// signal is aborted.
import type { Client, ClientChannel, ConnectConfig, ExecOptions } from 'ssh2';
import { errorMessage } from '@/main/core/errors';
import { RemoteSessionError, RemoteSessionUnreachableError, retryCopy } from '@/main/core/remoteSessionErrors';
import { isRecord } from '@/shared/utils/unknownValues';
import { isWorkerApiError } from '../worker/workerApi';
import { unknownOutcomeCopy } from './remoteCommand';
import { openSshDoor, SshDoorRefusalError } from './sshDoor';

/** Detects a dead network connection, for example after the machine was asleep. Otherwise no event would report it. */
const KEEPALIVE_INTERVAL_MS = 15_000;

export interface ShellAccess {
  resolveWorkspaceUri(workspaceId: string): Promise<string>;
  exchangeToken(workspaceId: string): Promise<string>;
}

const OPERATION_COPY = {
  command: {
    action: 'run a command',
    target: 'remote workspace',
    doorFailureDetail: 'the /ssh door could not be opened',
    loginFailureDetail: 'the connection failed before it was ready',
    channelFailureDetail: 'the remote command channel could not be opened',
    closed: 'the connection closed unexpectedly',
  },
  terminal: {
    action: 'open a terminal',
    target: 'the terminal on remote workspace',
    doorFailureDetail: 'the connection failed',
    loginFailureDetail: 'the connection failed',
    channelFailureDetail: 'the connection failed',
    closed: 'the connection closed',
  },
};

export interface ShellUse {
  workspaceId: string;
  operation: keyof typeof OPERATION_COPY;
}

export const unreachable = (
  { workspaceId, operation }: ShellUse,
  detail: string,
  cause: unknown,
): RemoteSessionUnreachableError => {
  const text = `Could not ${OPERATION_COPY[operation].action} on remote workspace '${workspaceId}'`;
  return new RemoteSessionUnreachableError(retryCopy(`${text}: ${detail} (${errorMessage(cause)}).`), cause);
};

/** Settles like `step`, or rejects with the abort reason as soon as the signal is aborted. */
export function untilAborted<T>(signal: AbortSignal, step: Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(signal.reason as Error);
    signal.addEventListener('abort', stop, { once: true });
    if (signal.aborted) stop();
    void step.then(resolve, reject).then(() => signal.removeEventListener('abort', stop));
  });
}

export interface RemoteProgram {
  /** Interpreted by the remote user's shell. */
  commandLine: string;
  options?: ExecOptions;
}

/**
 * Resolves when the program is running. Aborting `life` ends the program and its connection at any time, and rejects
 * everything that is still waiting with the abort reason. If the connection is lost, `life` is aborted automatically.
 */
export async function openShellConnection(
  access: ShellAccess,
  use: ShellUse,
  program: RemoteProgram,
  life: AbortController,
): Promise<ClientChannel> {
  const client = await logIn(access, use, life.signal);
  const { workspaceId, operation } = use;
  const { channelFailureDetail } = OPERATION_COPY[operation];
  const lost = (cause: Error): void => {
    const ended = `The command connection on remote workspace '${workspaceId}' ended before completion`;
    life.abort(
      operation === 'command'
        ? new RemoteSessionError(unknownOutcomeCopy(ended), cause)
        : unreachable(use, channelFailureDetail, cause),
    );
  };
  onConnectionLost(client, use, lost);
  const channel = new Promise<ClientChannel>((resolve, reject) => {
    try {
      client.exec(program.commandLine, program.options ?? {}, (error, opened) => {
        if (!error) return resolve(opened.on('error', lost));
        const refused = `Remote workspace '${workspaceId}' refused to open the ${operation} channel`;
        reject(new RemoteSessionError(`${refused}: ${error.message}`, error));
      });
    } catch (error) {
      reject(unreachable(use, channelFailureDetail, error));
    }
  });
  return untilAborted(life.signal, channel);
}

async function logIn(access: ShellAccess, use: ShellUse, signal: AbortSignal): Promise<Client> {
  const { workspaceId, operation } = use;
  const { target, doorFailureDetail, loginFailureDetail } = OPERATION_COPY[operation];
  const place = `${target} '${workspaceId}'`;
  const take = async <T>(step: Promise<T>, failure: (cause: unknown, message: string) => Error): Promise<T> => {
    try {
      return await untilAborted(signal, step);
    } catch (error) {
      signal.throwIfAborted();
      throw failure(error, errorMessage(error));
    }
  };
  const uri = await take(
    access.resolveWorkspaceUri(workspaceId),
    (cause, message) => new RemoteSessionError(`The address for ${place} could not be resolved: ${message}`, cause),
  );
  const token = await take(
    access.exchangeToken(workspaceId),
    (cause, message) => new RemoteSessionError(`A token for ${place} could not be exchanged: ${message}`, cause),
  );
  const sock = await take(openSshDoor(uri, token, signal), (cause, message) => {
    if (cause instanceof SshDoorRefusalError) {
      return new RemoteSessionError(`The /ssh door for ${place} refused access: ${message}`, cause);
    }
    if (isWorkerApiError(cause)) {
      return new RemoteSessionError(`The worker URI for ${place} cannot open the /ssh door: ${message}`, cause);
    }
    return unreachable(use, doorFailureDetail, cause);
  });
  const { Client } = await import('ssh2');
  const client = new Client();
  // Errors can occur until the connection has closed, when nothing else listens for them any more.
  client.on('error', () => {});
  const ready = new Promise<void>((resolve, reject) => {
    client.once('ready', resolve);
    onConnectionLost(client, use, reject);
    // The token has already authenticated the user.
    const login: ConnectConfig = { username: 'developer', authHandler: ['none'] };
    client.connect({ ...login, sock, keepaliveInterval: KEEPALIVE_INTERVAL_MS });
  });
  await take(ready, (cause, message) =>
    isRecord(cause) && cause.level === 'client-authentication'
      ? new RemoteSessionError(`The developer authentication for ${place} was refused: ${message}`, cause)
      : unreachable(use, loginFailureDetail, cause),
  );
  return client;
}

function onConnectionLost(client: Client, { operation }: ShellUse, lost: (cause: Error) => void): void {
  client.once('error', lost);
  client.once('close', () => lost(new Error(OPERATION_COPY[operation].closed)));
}
