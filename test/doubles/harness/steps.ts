// Scenes that a test or a prompt composes from steps. Each step is an object with one of these verbs, or the name of a
// scene with its arguments, such as "tools" or "long 2000".
import type { ToolKind } from '@/shared/acp/protocol';
import type { Params } from './rpc';

export type Step =
  | string
  /** Steps that run one after another, for use inside `together`. */
  | Step[]
  | { say: string; delayMs?: number }
  | { think: string }
  | { wait: number }
  /** Continues when the test has opened this gate. */
  | { gate: string }
  /** A tool call with this result. It takes some time, or lasts until a gate is open. */
  | { tool: ToolUse & { result?: ToolResult; ms?: number; gate?: string } }
  | { run: string }
  | { terminal: string }
  | { read: string }
  | { write: string; text: string }
  | { ask: string; properties: Params }
  /** Steps that run at the same time. */
  | { together: Step[] }
  /** A subagent with this title, which plays the steps. */
  | { subagent: string; steps: Step[] }
  /** A raw update of this session, or of the given one. */
  | { update: Params; sessionId?: string }
  | { notify: string; params?: Params }
  | { request: string; params?: Params }
  /** Sent to the client unchanged, except that `$SESSION` is replaced by the session's id. No response is expected. */
  | { line: string }
  | { stop: 'end_turn' | 'max_tokens' | 'max_turn_requests' | 'refusal' }
  /** Responds to the prompt with this error. */
  | { fail: string }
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
  /** Asks for permission first, if the mode requires it; "always" asks in every mode. */
  ask?: boolean | 'always';
}

export interface ToolResult {
  text?: string;
  diffs?: Diff[];
  /** Additional content items of the protocol. */
  content?: Params[];
  details?: Params;
  failed?: boolean;
  /** Leaves the call running when the turn continues. */
  background?: boolean;
}
