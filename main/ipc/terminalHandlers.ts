// The user's terminals. A session can only access its own.
import { z } from 'zod';
import { channelOf, type OperationName } from '@/bridge/operations';
import { RemoteWorkspaceUnreachableError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { RemoteSessionUnreachableError } from '@/main/core/remoteSessionErrors';
import { cliPtyKeySession, interactivePtyKeyOwnedBy, isCliPtyKey, ptyKeyOwnedBy } from '@/shared/utils/ptyKeys';
import {
  InvalidIpcPayloadError,
  registerHandler,
  registerListener,
  registerPlainHandler,
  validate,
} from './registerHandler';
import type { IpcServices } from './services';

const log = createLogger('ipc');

type TerminalServices = Pick<
  IpcServices,
  'channels' | 'emit' | 'ptyManager' | 'terminalAttention' | 'terminalOutput' | 'terminalSessions'
>;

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

export function registerTerminalHandlers(services: TerminalServices): OperationName[] {
  const { channels, emit, ptyManager, terminalAttention, terminalOutput, terminalSessions } = services;
  return [
    registerHandler(channels, 'ptyGetBuffer', (payload) => {
      const { ptyKey } = validate('ptyGetBuffer', keySchema, payload);
      if (isCliPtyKey(ptyKey)) {
        // A view that was opened again may have missed the agent's exit or its latest status.
        const exit = ptyManager.getExit(ptyKey);
        const status = terminalAttention.get(cliPtyKeySession(ptyKey));
        if (exit) emit({ type: 'ptyExit', ptyKey, ...exit });
        if (status) emit({ type: 'agentStatus', sessionId: status.sessionId, status });
      }
      return ptyManager.getBuffer(ptyKey);
    }),
    registerPlainHandler(channels, 'ptyList', () => ptyManager.list()),
    registerHandler(channels, 'terminalOpen', async (payload) => {
      const { sessionId, ptyKey, cols, rows } = validate('terminalOpen', sizedTerminalSchema, payload);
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
    registerListener(channels, 'terminalWrite', writeSchema, (terminal) => {
      const { ptyKey, input } = terminal;
      if (!isOwned(terminal)) return;
      log.debug({ dir: 'send', channel: channelOf('terminalWrite'), ptyKey, bytes: Buffer.byteLength(input) });
      terminalSessions.write(ptyKey, input);
    }),
    registerListener(channels, 'terminalDrawn', drawnSchema, (terminal) => {
      if (isOwned(terminal)) terminalOutput.drawn(terminal.ptyKey, terminal.drawn);
    }),
    registerHandler(channels, 'terminalResize', (payload) => {
      const terminal = validate('terminalResize', sizedTerminalSchema, payload);
      assertOwned('terminalResize', terminal);
      terminalSessions.resize(terminal.ptyKey, terminal.cols, terminal.rows);
    }),
    registerHandler(channels, 'terminalClose', async (payload) => {
      const terminal = validate('terminalClose', terminalSchema, payload);
      assertOwned('terminalClose', terminal);
      const ended = terminalSessions.close(terminal.ptyKey);
      // Wait for the agent to exit, because the chat continues with its log. For a shell, there is nothing to wait for.
      if (isCliPtyKey(terminal.ptyKey)) await ended;
    }),
  ];
}
