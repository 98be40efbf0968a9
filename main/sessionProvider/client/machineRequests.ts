// Adds the requests that only the local agent may send: access to the user's files, and commands in terminals.
import type { ClientApp } from '@agentclientprotocol/sdk';
import type { AcpRequestHandler } from '../types';
import { answering, buildClient, findRequestHandler } from './clientRequests';
import type { AcpClientDeps } from './pendingRequests';

export function buildLocalClient(deps: AcpClientDeps): ClientApp {
  const handlerOf = (sessionId: string) => resolveRequestHandler(deps, sessionId);
  // A terminal stays with the handler that created it, because the agent may end a command after its turn is over.
  const terminalOwners = new Map<string, AcpRequestHandler>();
  const ownerOf = (sessionId: string, terminalId: string) => terminalOwners.get(terminalId) ?? handlerOf(sessionId);

  return buildClient(deps)
    .onRequest(
      'fs/read_text_file',
      answering(({ params: { sessionId, path, line, limit } }) =>
        handlerOf(sessionId).onReadFile(sessionId, path, line ?? undefined, limit ?? undefined),
      ),
    )
    .onRequest(
      'fs/write_text_file',
      answering(async ({ params: { sessionId, path, content } }) => {
        await handlerOf(sessionId).onWriteFile(sessionId, path, content);
        return {};
      }),
    )
    .onRequest(
      'terminal/create',
      answering(async ({ params: { sessionId, command, args = [], env = [], cwd, outputByteLimit: limit } }) => {
        const owner = handlerOf(sessionId);
        const made = await owner.onTerminalCreate(sessionId, command, args, env, cwd ?? undefined, limit ?? undefined);
        terminalOwners.set(made.terminalId, owner);
        return made;
      }),
    )
    .onRequest(
      'terminal/output',
      answering(({ params: { sessionId, terminalId } }) =>
        ownerOf(sessionId, terminalId).onTerminalOutput(sessionId, terminalId),
      ),
    )
    .onRequest(
      'terminal/wait_for_exit',
      answering(({ params: { sessionId, terminalId } }) =>
        ownerOf(sessionId, terminalId).onTerminalWaitForExit(sessionId, terminalId),
      ),
    )
    .onRequest(
      'terminal/kill',
      answering(async ({ params: { sessionId, terminalId } }) => {
        await terminalOwners.get(terminalId)?.onTerminalKill(sessionId, terminalId);
        terminalOwners.delete(terminalId);
        return {};
      }),
    )
    .onRequest(
      'terminal/release',
      answering(async ({ params: { sessionId, terminalId } }) => {
        await terminalOwners.get(terminalId)?.onTerminalRelease(sessionId, terminalId);
        terminalOwners.delete(terminalId);
        return {};
      }),
    );
}

function resolveRequestHandler(deps: AcpClientDeps, sessionId: string): AcpRequestHandler {
  const handler = findRequestHandler(deps, sessionId);
  if (!handler) throw new Error(`No request handler registered for ${sessionId}`);
  return handler;
}
