// The user's terminals. A session can only access its own.
import { z } from 'zod';
import { channelOf, type OperationName } from '@/bridge/operations';
import { RemoteWorkspaceUnreachableError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { RemoteSessionUnreachableError } from '@/main/core/remoteSessionErrors';
import { cliPtyKeySession, interactivePtyKeyOwnedBy, isCliPtyKey, ptyKeyOwnedBy } from '@/shared/utils/ptyKeys';
import { returnFirstPrompt } from './cliTerminalHandlers';
import { type Handlers, InvalidIpcPayloadError, on } from './registerHandler';
import type { IpcServices } from './services';

const log = createLogger('ipc');

const text = z.string().min(1);
const keySchema = z.object({ ptyKey: text });
const terminalSchema = z.object({ sessionId: text, ptyKey: text });
const cells = z.number().int().positive();
const sizedTerminalSchema = terminalSchema.extend({ cols: cells, rows: cells });
const writeSchema = terminalSchema.extend({ input: z.string() });
const drawnSchema = terminalSchema.extend({ drawn: z.number().int().nonnegative().nullable() });

type Terminal = z.output<typeof terminalSchema>;

const isOwned = ({ sessionId, ptyKey }: Terminal) => interactivePtyKeyOwnedBy(ptyKey, sessionId);

function assertOwned(operation: OperationName, terminal: Terminal): void {
  if (!isOwned(terminal)) throw new InvalidIpcPayloadError(channelOf(operation), ['ptyKey: must belong to sessionId']);
}

export function terminalHandlers(services: IpcServices): Handlers {
  const { emit, ptyManager, terminalAttention, terminalOutput, terminalSessions } = services;
  return {
    ptyGetBuffer: on(keySchema, ({ ptyKey }) => {
      if (isCliPtyKey(ptyKey)) {
        // A view that was opened again may have missed the agent's exit or its latest status.
        const exit = ptyManager.getExit(ptyKey);
        const status = terminalAttention.get(cliPtyKeySession(ptyKey));
        if (exit) emit({ type: 'ptyExit', ptyKey, ...exit });
        if (status) emit({ type: 'agentStatus', sessionId: status.sessionId, status });
      }
      return ptyManager.getBuffer(ptyKey);
    }),
    ptyList: () => ptyManager.list(),
    terminalOpen: on(sizedTerminalSchema, async ({ sessionId, ptyKey, cols, rows }) => {
      if (!ptyKeyOwnedBy(ptyKey, sessionId)) {
        throw new InvalidIpcPayloadError(channelOf('terminalOpen'), [
          'ptyKey: must belong to sessionId and name a generic shell',
        ]);
      }
      try {
        await terminalSessions.open(ptyKey, { kind: 'session', sessionId, cols, rows });
      } catch (error) {
        if (!(error instanceof RemoteSessionUnreachableError)) throw error;
        throw new RemoteWorkspaceUnreachableError(error.message, error);
      }
    }),
    terminalResize: on(sizedTerminalSchema, (terminal) => {
      assertOwned('terminalResize', terminal);
      terminalSessions.resize(terminal.ptyKey, terminal.cols, terminal.rows);
    }),
    terminalClose: on(terminalSchema, async (terminal) => {
      assertOwned('terminalClose', terminal);
      const ended = terminalSessions.close(terminal.ptyKey);
      // Wait for the agent to exit, because the chat continues with its log. For a shell, there is nothing to wait for.
      if (!isCliPtyKey(terminal.ptyKey)) return;
      await ended;
      await returnFirstPrompt(services, terminal.sessionId);
    }),
    terminalWrite: on(writeSchema, (terminal) => {
      const { ptyKey, input } = terminal;
      if (!isOwned(terminal)) return;
      log.debug({ dir: 'send', channel: channelOf('terminalWrite'), ptyKey, bytes: Buffer.byteLength(input) });
      terminalSessions.write(ptyKey, input);
    }),
    terminalDrawn: on(drawnSchema, (terminal) => {
      if (isOwned(terminal)) terminalOutput.drawn(terminal.ptyKey, terminal.drawn);
    }),
  };
}
