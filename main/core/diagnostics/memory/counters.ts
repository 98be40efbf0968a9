// Running totals of the bytes that services load into memory, and of the traffic with the agents. Each read also
// returns the difference to the previous one, so only the memory sample may read them.

export const COUNTER_KEYS = [
  'pty_output',
  'artifact_base64',
  'image_attachment',
  'send_attachment',
  'file_attachment',
  'sentry_event_payload',
] as const;
export type AllocCounterKey = (typeof COUNTER_KEYS)[number];
type AllocCounters = Record<AllocCounterKey, number>;

const noAllocations = () => Object.fromEntries(COUNTER_KEYS.map((key) => [key, 0])) as AllocCounters;
let allocated = noAllocations();
let allocatedBefore = noAllocations();

export function addAllocBytes(key: AllocCounterKey, bytes: number): void {
  allocated[key] += bytes;
}

export function clearAllocCounters(): void {
  allocated = noAllocations();
  allocatedBefore = noAllocations();
}

export function getAllocCounterStats(): { totals_bytes: AllocCounters; deltas_bytes: AllocCounters } {
  const totals = { ...allocated };
  const deltas = difference(totals, allocatedBefore);
  allocatedBefore = totals;
  return { totals_bytes: totals, deltas_bytes: deltas };
}

/** What was received from one agent. Its connection updates the counters. */
export interface AcpTransportCounters {
  stdoutBytes: number;
  stderrBytes: number;
  messages: number;
}

const noTraffic = (): AcpTransportCounters => ({ stdoutBytes: 0, stderrBytes: 0, messages: 0 });
const connections = new Map<string, AcpTransportCounters>();
/** The traffic of connections that have ended. */
let completed = noTraffic();
let trafficBefore = noTraffic();

export function registerAcpTransportCounters(key: string): AcpTransportCounters {
  const counters = noTraffic();
  connections.set(key, counters);
  return counters;
}

export function unregisterAcpTransportCounters(key: string): void {
  const counters = connections.get(key);
  if (!counters) return;
  connections.delete(key);
  completed = sum(completed, counters);
}

export function clearAcpTransportCounters(): void {
  connections.clear();
  completed = noTraffic();
  trafficBefore = noTraffic();
}

export function getAcpTransportStats(): { totals: AcpTransportCounters; deltas: AcpTransportCounters } {
  const totals = [...connections.values()].reduce(sum, completed);
  const deltas = difference(totals, trafficBefore);
  trafficBefore = totals;
  return { totals, deltas };
}

const sum = (a: AcpTransportCounters, b: AcpTransportCounters): AcpTransportCounters => ({
  stdoutBytes: a.stdoutBytes + b.stdoutBytes,
  stderrBytes: a.stderrBytes + b.stderrBytes,
  messages: a.messages + b.messages,
});

function difference<Counters extends object>(now: Counters, before: Counters): Counters {
  const names = Object.keys(now) as (keyof Counters)[];
  return Object.fromEntries(names.map((name) => [name, Number(now[name]) - Number(before[name])])) as Counters;
}
