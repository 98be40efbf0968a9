// Scenes composed as data, by a test or in a prompt. Each step is one record with one of these verbs, or a
// scene's line, such as "tools" or "long 2000".
import type { ToolKind } from '@/shared/acp/protocol';
import type { Params } from './rpc';

export type Step =
  | string
  /** Steps in a row, for use among those that run side by side. */
  | Step[]
  | { say: string; delayMs?: number }
  | { think: string }
  | { wait: number }
  /** Goes on when the test has opened this gate. */
  | { gate: string }
  /** A tool call that takes some time, or lasts until a gate is open, and has this result. */
  | { tool: ToolUse & { result?: ToolResult; ms?: number; gate?: string } }
  | { run: string }
  | { terminal: string }
  | { read: string }
  | { write: string; text: string }
  | { ask: string; properties: Params }
  /** Steps that run side by side. */
  | { together: Step[] }
  /** A subagent with this title, which plays the steps. */
  | { subagent: string; steps: Step[] }
  /** A raw update of this session, or of the one it names. */
  | { update: Params; sessionId?: string }
  | { notify: string; params?: Params }
  | { request: string; params?: Params }
  /** Written to the client as it is, with the session's id for every `$SESSION`. Nobody waits for an answer. */
  | { line: string }
  | { stop: 'end_turn' | 'max_tokens' | 'max_turn_requests' | 'refusal' }
  | { exit: number };

export interface Diff {
  path: string;
  oldText?: string | null;
  newText: string;
}

export interface ToolUse {
  name: string;
  kind: ToolKind;
  title?: string;
  input?: Params;
  locations?: { path: string; line?: number }[];
  diffs?: Diff[];
  /** Asks for permission first, where the mode asks at all; "always" asks in every mode. */
  ask?: boolean | 'always';
}

export interface ToolResult {
  text?: string;
  diffs?: Diff[];
  /** Further content items of the protocol. */
  content?: Params[];
  details?: Params;
  failed?: boolean;
  /** Leaves the call unfinished when the turn goes on. */
  background?: boolean;
}
