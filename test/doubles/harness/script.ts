// The settings of the scripted agent, which come from the environment.
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { agentDir } from './log';
import type { Step } from './steps';

export interface MethodScript {
  delayMs?: number;
  /** Delays the response until this gate is open. */
  gate?: string;
  /** Never responds to the request. */
  never?: boolean;
  error?: { code: number; message: string; data?: unknown };
  result?: unknown;
}

export interface Script {
  /** Used if VEXEL_SCRIPT_RECORD isn't set. */
  record?: string;
  /** Delays everything, even `exitAtStart`, until this gate is open. */
  startGate?: string;
  /** Exits immediately with this status, without responding to anything. */
  exitAtStart?: number;
  ignoreSigterm?: boolean;
  /** The pause between two pieces of streamed text. */
  delayMs?: number;
  /** Whether a user is signed in before anybody has signed in or out. */
  signedIn?: boolean;
  /** How the browser's part of a single sign-on ends. */
  sso?: 'authenticated' | 'organizations' | 'no organizations' | 'never';
  /** Both sign-in methods are also offered for each of these regions. */
  regions?: string[];
  authMethods?: unknown[];
  /** Merged into the declared capabilities; null removes one. */
  capabilities?: Record<string, unknown>;
  vendorCapabilities?: Record<string, unknown>;
  /** What the prompts of this process play, in order. With null, a prompt's own text decides. */
  prompts?: (string | Step[] | null)[];
  /** What a prompt plays, by its text, in any process. */
  replies?: Record<string, string | Step[]>;
  /** A compaction ends when the gate is open, and fails if there is an error message. */
  compaction?: { gate?: string; errorMessage?: string };
  methods?: Record<string, MethodScript>;
  /** Why importing an item fails, by the item's name. Null omits the item from the response. */
  importFailures?: Record<string, string | null>;
  /** `mcp forget-grant` waits for the gate, and fails if there is a reason. */
  forgetGrant?: { gate?: string; reason?: 'denied' | 'unavailable' | 'invalid-input' | 'error'; error?: string };
}

/** The application passes few variables to a terminal, so an agent there reads this file. */
const terminalScript = () => join(agentDir(), 'scripted-agent-terminal.json');

/** Read each time, so that a test can control a running agent by rewriting the file. */
export function readScript(): Script {
  const source = process.env.VEXEL_SCRIPT || (existsSync(terminalScript()) && terminalScript());
  if (!source) return {};
  return JSON.parse(source.trimStart().startsWith('{') ? source : readFileSync(source, 'utf8')) as Script;
}

let recordFile: string | undefined;

/** Records how this process was started and which messages it received. It writes to the same file until it exits. */
export function record(entry: Record<string, unknown>): void {
  recordFile ??= process.env.VEXEL_SCRIPT_RECORD ?? readScript().record ?? '';
  if (recordFile) appendFileSync(recordFile, `${JSON.stringify({ pid: process.pid, at: Date.now(), ...entry })}\n`);
}
