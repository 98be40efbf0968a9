// Starts a harness and joins its standard streams to a protocol connection.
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
import { LineSplitter, messageStreams } from './acpStreams';

export interface AcpPeer {
  process: HarnessProcess;
  connection: AcpConnection;
}

export interface CreatePeerOptions extends SpawnOptions {
  /** The handlers of the harness's requests and notifications. */
  buildClient(): ClientApp;
}

const LINE_FEED = 0x0a;

let connectionCount = 0;

export async function createPeer(options: CreatePeerOptions): Promise<AcpPeer> {
  const child = await spawnProcess(options);
  if (!child.stdin || !child.stdout) throw new Error('Failed to start ACP process: stdio pipes unavailable');
  // A broken pipe is noticed by whoever reads or writes; its event must not end the application.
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
  const streams = messageStreams(child.stdout, child.stdin, classifier, { onChunk, counters });
  watchStandardError(child.stderr);
  const connection = options.buildClient().connect(streams);
  return { process: child, connection: adaptClientConnection(connection) };
}

/** Prints the harness's output as it comes, chunk by chunk, without the credentials in it. */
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
      // Switched on in the middle of a line, perhaps of a credential: it begins with the next one.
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

/** The operations that the rest of the client uses, on the library's connection, which hands on answers unchecked. */
export function adaptClientConnection({ agent, signal }: ClientConnection): AcpConnection {
  return {
    signal,
    initialize: async (params) =>
      initializeAnswerSchema.parse(await agent.request('initialize', params)) as InitializeResponse,
    authenticate: (params) => agent.request('authenticate', params),
    logout: (params) => agent.request('logout', params),
    async newSession(params) {
      const answer = newSessionAnswerSchema.safeParse(await agent.request('session/new', params));
      if (!answer.success) throw new Error('The agent began a conversation without naming it. Try again.');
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
