// Connects the application to a scripted agent instead of a workspace's session, and records what it sends.
import type { WebSocketFactory } from '../worker/workerSocket';
import { readControl } from './control';
import { FakeWorkerSocket } from './fakeWorkerSocket';
import { flushJournal, journalRecord, journalRequest } from './journal';
import { parseMessage, scriptAcpAgent } from './scriptedAgent';

export function makeStubWorkerSocketFactory(
  controlFile: string,
  holdCompact = async () => (await readControl(controlFile)).gates?.compacting ?? false,
): WebSocketFactory & { flushJournal: typeof flushJournal } {
  /** Shared by all sockets, because a conversation continues after a reconnect. */
  const parkedTitle = new Map<string, string>();
  const connect: WebSocketFactory = (url) => {
    const encodedName = /^\/session\/([^/]+)\/connect$/.exec(new URL(url).pathname)?.[1];
    if (!encodedName) throw new Error(`Unexpected worker socket URL: ${url}`);
    const sessionId = `acp-${decodeURIComponent(encodedName)}`;
    const socket = new FakeWorkerSocket({ autoOpen: true, autoClose: true });
    scriptAcpAgent(socket, {
      sessionId,
      answerPrompt: true,
      emitPromptActivity: true,
      answerUnknown: true,
      holdCompact,
      parkedTitle,
      onTitleReplay: (params) => journalRecord(controlFile, { method: 'session/update', id: null, params }),
    });
    const answer = socket.onClientLine;
    socket.onClientLine = (line) => {
      journalRequest(controlFile, parseMessage(line) ?? {}, sessionId);
      answer?.(line);
    };
    return socket;
  };
  return Object.assign(connect, { flushJournal });
}
