// The last result of each server's probe, with the configuration that was probed. It is kept when the settings close.
import { create } from 'zustand';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import { classifyProbeResult, type ProbeResultClass } from '@/shared/mcp/probe';

export interface ServerStatusEntry {
  /** The configuration that was probed, as returned by `stableJsonStringify`. */
  configKey: string;
  status: ProbeResultClass;
  message: string | null;
  tools: ProbeMcpServerResult['tools'] | null;
  needsAuth: boolean;
}

/** Uses a map, because a manually edited file may contain a server named "constructor". */
export const useServerStatusStore = create<{ results: ReadonlyMap<string, ServerStatusEntry> }>()(() => ({
  results: new Map(),
}));

export function recordServerStatus(serverId: string, configKey: string, result: ProbeMcpServerResult): void {
  const status = classifyProbeResult(result);
  const { tools, needsAuth, error: message } = result;
  const entry = { configKey, status, message, needsAuth, tools: status === 'ok' ? tools : null };
  useServerStatusStore.setState(({ results }) => ({ results: new Map(results).set(serverId, entry) }));
}

/** Returns the same JSON for objects that only differ in the order of their keys. */
export function stableJsonStringify(value: unknown): string {
  if (typeof value === 'bigint') return 'null';
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  if (Array.isArray(value)) return `[${Array.from(value, stableJsonStringify).join(',')}]`;
  const members = Object.entries(value)
    .sort(([a], [b]) => (a < b ? -1 : 1))
    .map(([key, member]) => `${JSON.stringify(key)}:${stableJsonStringify(member)}`);
  return `{${members.join(',')}}`;
}
