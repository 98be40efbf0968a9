// The two streams between the protocol library and an agent. Each line is one JSON message, and both
// directions are traced.
import { constants } from 'node:buffer';
import { StringDecoder } from 'node:string_decoder';
import type { Readable, Writable } from 'node:stream';
import type { AnyMessage, AnyResponse } from '@agentclientprotocol/sdk';
import { createLogger } from '@/main/core/logging';
import { ACP_INTERNAL_ERROR_CODE, SESSION_UPDATE } from '@/shared/acp/protocol';
import { isTooDeep, MAX_JSON_DEPTH } from '@/shared/utils/tolerant';
import { isRecord } from '@/shared/utils/unknownValues';
import type { AcpClassifier } from '../process/acpTrace';
import { SESSION_UPDATES_METHOD } from './clientRequests';

const log = createLogger('acp');

/** Splits a stream of bytes into lines. */
export class LineSplitter {
  private readonly decoder = new StringDecoder('utf8');
  /** The parts of the incomplete last line. A long line arrives in hundreds of parts, so they are joined only once. */
  private pieces: string[] = [];
  private length = 0;

  push(chunk: Buffer): string[] {
    const text = this.decoder.write(chunk);
    const lines: string[] = [];
    let start = 0;
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      this.add(text.slice(start, end), lines);
      lines.push(this.end());
      start = end + 1;
    }
    if (start < text.length) this.add(text.slice(start), lines);
    return lines;
  }

  /** Splits lines that exceed the maximum length of a string. Otherwise a line without an end would fill the memory. */
  private add(piece: string, lines: string[]): void {
    if (this.length + piece.length > constants.MAX_STRING_LENGTH) lines.push(this.end());
    this.pieces.push(piece);
    this.length += piece.length;
  }

  /** Returns the text after the last line feed. */
  end(): string {
    const line = this.pieces.length === 1 ? this.pieces[0]! : this.pieces.join('');
    this.pieces = [];
    this.length = 0;
    return line;
  }
}

/** Returns the message in a line, or an empty list if there is none. */
function parseMessage(line: string): AnyMessage[] {
  if (!line.trim()) return [];
  try {
    const message: unknown = JSON.parse(line);
    if (isRecord(message)) return isTooDeep(message) ? withoutContent(message) : [message as AnyMessage];
  } catch {
    // Programs that the agent starts sometimes print into its output.
  }
  log.warn(`skipped a line of the agent that is not a message (${line.length} chars)`);
  return [];
}

/**
 * Replaces a message that is nested too deeply. A request or response fails, because its sender is waiting; a
 * notification is dropped.
 */
function withoutContent({ id, method }: Record<string, unknown>): AnyMessage[] {
  log.warn(`skipped a line of the agent that is nested more than ${MAX_JSON_DEPTH} deep`);
  if (typeof id !== 'string' && typeof id !== 'number') return [];
  if (typeof method === 'string') return [{ jsonrpc: '2.0', id, method, params: {} }];
  return [failedAnswer(id, "The agent's response is nested too deeply to be read.")];
}

const failedAnswer = (id: AnyResponse['id'], message: string): AnyResponse => ({
  jsonrpc: '2.0',
  id,
  error: { code: ACP_INTERNAL_ERROR_CODE, message },
});

/**
 * Combines consecutive session updates into one message, in order; other messages stay unchanged. Pieces of one text
 * that arrived together are merged, because each piece causes work at every later step up to the window.
 */
export function packSessionUpdates(messages: AnyMessage[]): AnyMessage[] {
  const packed: AnyMessage[] = [];
  let updates: unknown[] | undefined;
  let last: TextChunk | undefined;
  for (const message of messages) {
    if (!('method' in message) || message.method !== 'session/update' || 'id' in message) {
      updates = last = undefined;
      packed.push(message);
      continue;
    }
    if (!updates) {
      updates = [];
      packed.push({ jsonrpc: '2.0', method: SESSION_UPDATES_METHOD, params: updates });
    }
    const chunk = isTextChunk(message.params) ? message.params : undefined;
    if (last && chunk && continuesText(last, chunk)) {
      last.update.content.text += chunk.update.content.text;
    } else {
      updates.push(message.params);
      last = chunk;
    }
  }
  return packed;
}

interface TextChunk {
  sessionId: unknown;
  update: { sessionUpdate: string; messageId: string; content: { type: 'text'; text: string } };
}

/** True for a piece of the agent's text or thoughts that contains nothing else. */
function isTextChunk(params: unknown): params is TextChunk {
  const update = isRecord(params) ? params.update : undefined;
  if (!isRecord(update) || typeof update.messageId !== 'string' || update._meta) return false;
  const { sessionUpdate: kind, content } = update;
  if (kind !== SESSION_UPDATE.agentMessageChunk && kind !== SESSION_UPDATE.agentThoughtChunk) return false;
  if (!isRecord(content) || content._meta || content.annotations) return false;
  return content.type === 'text' && typeof content.text === 'string';
}

const continuesText = (last: TextChunk, next: TextChunk): boolean =>
  last.update.messageId === next.update.messageId &&
  last.update.sessionUpdate === next.update.sessionUpdate &&
  last.sessionId === next.sessionId;

/** Creates the error that pending requests get when a stream ends. `cause` is the stream's own error. */
export type DescribeEnd = (cause?: unknown) => Error;

export interface StreamOptions {
  onChunk?(chunk: Buffer): void;
  /** Counts the received messages. */
  counters?: { messages: number };
  describeEnd: DescribeEnd;
}

type Inbound = ReadableStreamDefaultController<AnyMessage>;

/** Creates the streams through which the protocol library communicates with an agent. */
export function messageStreams(
  output: Readable,
  input: Writable,
  classifier: AcpClassifier,
  options: StreamOptions,
): { readable: ReadableStream<AnyMessage>; writable: WritableStream<AnyMessage> } {
  let inbound: Inbound | undefined;
  const readable = inboundMessages(output, classifier, options, (controller) => (inbound = controller));
  const answer = (failure: AnyResponse) => inbound?.enqueue(failure);
  return { readable, writable: outboundMessages(input, classifier, answer, options.describeEnd) };
}

/** Reads the agent's output only as fast as the connection processes the messages. */
function inboundMessages(
  output: Readable,
  classifier: AcpClassifier,
  { onChunk, counters, describeEnd }: StreamOptions,
  start: (controller: Inbound) => void,
): ReadableStream<AnyMessage> {
  const lines = new LineSplitter();
  const chunks = output[Symbol.asyncIterator]() as AsyncIterator<Buffer>;
  let cause: unknown;
  const accept = (received: string[], controller: Inbound): number => {
    const messages = received.flatMap(parseMessage);
    for (const message of messages) classifier.record('in', message);
    if (counters) counters.messages += messages.length;
    const packed = packSessionUpdates(messages);
    for (const message of packed) controller.enqueue(message);
    return packed.length;
  };
  return new ReadableStream<AnyMessage>(
    {
      start,
      async pull(controller) {
        for (;;) {
          // A read error counts as the end of the output, because stopping a process closes the pipe during a read.
          const next = await chunks.next().catch((error: unknown) => {
            cause = error;
            return { done: true as const, value: undefined };
          });
          if (next.done) {
            // An error discards queued messages, so deliver the last ones first and report the error on the next pull.
            if (accept([lines.end()], controller) === 0) controller.error(describeEnd(cause));
            return;
          }
          onChunk?.(next.value);
          if (accept(lines.push(next.value), controller) > 0) return;
        }
      },
      async cancel() {
        await chunks.return?.();
      },
    },
    { highWaterMark: 0 },
  );
}

/** Writes to the agent's input. A broken pipe closes the connection, which fails all pending requests. */
function outboundMessages(
  input: Writable,
  classifier: AcpClassifier,
  answer: (failure: AnyResponse) => void,
  describeEnd: DescribeEnd,
): WritableStream<AnyMessage> {
  const send = (message: AnyMessage): Promise<void> => {
    const line = `${JSON.stringify(message)}\n`;
    classifier.record('out', message);
    return new Promise((resolve, reject) => {
      input.write(line, (error) => {
        if (error) reject(describeEnd(error));
        else resolve();
      });
    });
  };
  return new WritableStream<AnyMessage>({
    write(message) {
      try {
        return send(message);
      } catch (error) {
        // The JSON exceeds the maximum length of a string. Fail only this request: other sessions
        // use the connection too.
        log.error('a message to the agent could not be written', error);
        if (!('id' in message)) return undefined;
        if ('method' in message) return answer(failedAnswer(message.id, 'This is too large to send to the agent.'));
        return send(failedAnswer(message.id, 'The response is too large to send.'));
      }
    },
  });
}
