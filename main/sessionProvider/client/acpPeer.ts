// Starts an agent process and connects its standard streams to the protocol library.
import { StringDecoder } from 'node:string_decoder';
import type { Readable } from 'node:stream';
import type {
  ClientApp,
  ClientConnection,
  InitializeResponse,
  LoadSessionResponse,
  NewSessionResponse,
  PromptResponse,
  SetSessionConfigOptionResponse,
  SetSessionConfigOptionRequest,
} from '@agentclientprotocol/sdk';
import { HARNESS_STOPPED } from '@/shared/acp/connectionClosed';
import {
  initializeAnswerSchema,
  newSessionAnswerSchema,
  optionsAnswerSchema,
  promptAnswerSchema,
} from '@/shared/acp/updates';
import { registerAcpTransportCounters, unregisterAcpTransportCounters } from '@/main/core/diagnostics/memory/counters';
import { createAcpClassifier, CredentialMask, maskCredentials, rawAcpDump } from '../process/acpTrace';
import { spawnProcess, type HarnessProcess, type SpawnOptions } from '../process/harnessProcess';
import type { AcpConnection } from '../types';
import { type DescribeEnd, LineSplitter, messageStreams } from './acpStreams';

export interface AcpPeer {
  process: HarnessProcess;
  connection: AcpConnection;
}

export interface CreatePeerOptions extends SpawnOptions {
  /** Creates the handlers of the agent's requests and notifications. */
  buildClient(): ClientApp;
}

const LINE_FEED = 0x0a;

let connectionCount = 0;

export async function createPeer(options: CreatePeerOptions): Promise<AcpPeer> {
  const child = await spawnProcess(options);
  if (!child.stdin || !child.stdout) throw new Error('Failed to start ACP process: stdio pipes unavailable');
  // Readers and writers notice a broken pipe themselves. Without a listener, its error event would end the application.
  for (const stream of [child.stdin, child.stdout, child.stderr]) stream.on('error', () => {});

  connectionCount += 1;
  const name = `conn-${connectionCount}`;
  const counters = registerAcpTransportCounters(name);
  child.once('exit', () => unregisterAcpTransportCounters(name));
  child.stderr.on('data', (chunk: Buffer) => (counters.stderrBytes += chunk.length));
  const classifier = createAcpClassifier(name);
  const echo = createOutputEcho();
  const onChunk = (chunk: Buffer) => {
    counters.stdoutBytes += chunk.length;
    echo(chunk);
  };
  const describeEnd: DescribeEnd = (cause) => options.signal?.reason ?? new Error(HARNESS_STOPPED, { cause });
  const streams = messageStreams(child.stdout, child.stdin, classifier, { onChunk, counters, describeEnd });
  watchStandardError(child.stderr);
  const connection = options.buildClient().connect(streams);
  return { process: child, connection: adaptClientConnection(connection) };
}

/** Prints the agent's output as it arrives, with credentials masked. */
function createOutputEcho(): (chunk: Buffer) => void {
  let decoder = new StringDecoder('utf8');
  let mask: CredentialMask | undefined;
  let atLineStart = true;
  return (chunk) => {
    if (!rawAcpDump.isActive()) {
      mask = undefined;
      atLineStart = chunk.at(-1) === LINE_FEED;
      return;
    }
    let shown = chunk;
    if (!mask) {
      // Logging was turned on in the middle of a line, which may be the middle of a credential. Start with the next
      // line.
      const lineStart = atLineStart ? 0 : chunk.indexOf(LINE_FEED) + 1;
      if (!atLineStart && lineStart === 0) return;
      shown = chunk.subarray(lineStart);
      [decoder, mask] = [new StringDecoder('utf8'), new CredentialMask()];
    }
    const text = mask.push(decoder.write(shown)).trim();
    if (text) rawAcpDump.appendLine(`[acp] ← ${text}`);
  };
}

function watchStandardError(stderr: Readable): void {
  const lines = new LineSplitter();
  const show = (line: string): void => {
    const text = maskCredentials(line.trim());
    if (!text) return;
    rawAcpDump.appendLine(`[acp] stderr: ${text}`);
    if (text.includes('[mcp-diag]')) console.log(`[acp] stderr: ${text}`);
  };
  stderr.on('data', (chunk: Buffer) => lines.push(chunk).forEach(show));
  stderr.once('end', () => show(lines.end()));
}

/** Adapts the library's connection to the operations that the client uses, and validates the agent's responses. */
export function adaptClientConnection({ agent, signal }: ClientConnection): AcpConnection {
  return {
    signal,
    initialize: async (params) =>
      initializeAnswerSchema.parse(await agent.request('initialize', params)) as InitializeResponse,
    authenticate: (params) => agent.request('authenticate', params),
    logout: (params) => agent.request('logout', params),
    async newSession(params) {
      const answer = newSessionAnswerSchema.safeParse(await agent.request('session/new', params));
      if (!answer.success) throw new Error('The agent could not start the conversation.');
      return answer.data as NewSessionResponse;
    },
    loadSession: async (params) =>
      optionsAnswerSchema.parse(await agent.request('session/load', params)) as LoadSessionResponse,
    closeSession: (params) => agent.request('session/close', params),
    prompt: async (params) => promptAnswerSchema.parse(await agent.request('session/prompt', params)) as PromptResponse,
    cancel: (params) => agent.notify('session/cancel', params),
    async setSessionConfigOption(params) {
      const answer = await agent.request('session/set_config_option', params as SetSessionConfigOptionRequest);
      const checked = optionsAnswerSchema.parse(answer) as Partial<SetSessionConfigOptionResponse>;
      return { ...checked, configOptions: checked.configOptions ?? [] };
    },
    extMethod: (method, params) => agent.request(method, params),
  };
}
