// What the environment tells the scripted agent to do; see the README for each field.
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { agentDir } from './log';
import type { Step } from './steps';

export interface MethodScript {
  delayMs?: number;
  /** Answers when this gate is open. */
  gate?: string;
  /** Leaves the request unanswered. */
  never?: boolean;
  error?: { code: number; message: string; data?: unknown };
  result?: unknown;
}

export interface Script {
  /** As VEXEL_SCRIPT_RECORD, where that is not set. */
  record?: string;
  /** Does nothing, not even end with `exitAtStart`, before this gate is open. */
  startGate?: string;
  /** Ends at once with this status, before answering anything. */
  exitAtStart?: number;
  ignoreSigterm?: boolean;
  /** Pause between two pieces of streamed text. */
  delayMs?: number;
  /** Whether somebody is signed in while nobody has signed in or out yet. */
  signedIn?: boolean;
  /** How the browser's half of a single sign-on ends. */
  sso?: 'authenticated' | 'organizations' | 'no organizations' | 'never';
  /** Both ways of signing in are offered for each of these too. */
  regions?: string[];
  authMethods?: unknown[];
  /** Laid over the declared capabilities; a null removes one. */
  capabilities?: Record<string, unknown>;
  vendorCapabilities?: Record<string, unknown>;
  /** Prompts of this process in order; null leaves that one to its own text. */
  prompts?: (string | Step[] | null)[];
  /** By a prompt's own words, whichever process gets it. */
  replies?: Record<string, string | Step[]>;
  /** A compaction ends when its gate is open, and fails when there is an error message. */
  compaction?: { gate?: string; errorMessage?: string };
  methods?: Record<string, MethodScript>;
  /** By an item's name, why taking it over fails; null leaves it out of the answer. */
  importFailures?: Record<string, string | null>;
  /** `mcp forget-grant` waits for the gate, and fails when there is a reason. */
  forgetGrant?: { gate?: string; reason?: 'denied' | 'unavailable' | 'invalid-input' | 'error'; error?: string };
}

/** The application passes few variables on to a terminal, so an agent there looks for this file. */
const terminalScript = () => join(agentDir(), 'scripted-agent-terminal.json');

/** Read afresh each time, so that a test can steer a running agent by rewriting the file. */
export function readScript(): Script {
  const source = process.env.VEXEL_SCRIPT || (existsSync(terminalScript()) && terminalScript());
  if (!source) return {};
  return JSON.parse(source.trimStart().startsWith('{') ? source : readFileSync(source, 'utf8')) as Script;
}

let recordFile: string | undefined;

/** Appends to the record what this process was started with and sent. It keeps the file that it began with. */
export function record(entry: Record<string, unknown>): void {
  recordFile ??= process.env.VEXEL_SCRIPT_RECORD ?? readScript().record ?? '';
  if (recordFile) appendFileSync(recordFile, `${JSON.stringify({ pid: process.pid, at: Date.now(), ...entry })}\n`);
}
