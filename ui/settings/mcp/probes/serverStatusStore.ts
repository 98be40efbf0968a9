// The last outcome of each server's probe, with the entry that it was taken from. It outlives the screens.
import { create } from 'zustand';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import { classifyProbeResult, type ProbeResultClass } from '@/shared/mcp/probe';

export interface ServerStatusEntry {
  /** `stableJsonStringify` of the entry that was probed. */
  configKey: string;
  status: ProbeResultClass;
  message: string | null;
  tools: ProbeMcpServerResult['tools'] | null;
  needsAuth: boolean;
}

/** A map, since a file written by hand may call a server "constructor". */
export const useServerStatusStore = create<{ results: ReadonlyMap<string, ServerStatusEntry> }>()(() => ({
  results: new Map(),
}));

export function recordServerStatus(serverId: string, configKey: string, result: ProbeMcpServerResult): void {
  const status = classifyProbeResult(result);
  const { tools, needsAuth, error: message } = result;
  const entry = { configKey, status, message, needsAuth, tools: status === 'ok' ? tools : null };
  useServerStatusStore.setState(({ results }) => ({ results: new Map(results).set(serverId, entry) }));
}

/** JSON that is the same for records whose keys differ only in their order. */
export function stableJsonStringify(value: unknown): string {
  if (typeof value === 'bigint') return 'null';
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  if (Array.isArray(value)) return `[${Array.from(value, stableJsonStringify).join(',')}]`;
  const members = Object.entries(value)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, member]) => `${JSON.stringify(key)}:${stableJsonStringify(member)}`);
  return `{${members.join(',')}}`;
}
