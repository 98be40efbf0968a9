// The memory use of the agent processes. It is measured in the background, so that a sample never waits: it receives
// the previous measurement.
import { execFile } from 'node:child_process';

const PS_TIMEOUT_MS = 5_000;

export type ProcessMemory = NodeJS.MemoryUsage;

export interface CliProcessInfo {
  running: boolean;
  pid?: number;
  memory: ProcessMemory | null;
}

type CliMemoryProvider = () => CliProcessInfo | null | undefined;

const providers = new Map<string, CliMemoryProvider>();

export function setCliMemoryProvider(key: string, provider: CliMemoryProvider): void {
  providers.set(key, provider);
}

export function clearCliMemoryProviders(): void {
  providers.clear();
}

/** Combines all agents; null if there are none. */
export function getCliMemoryProvider(): () => CliProcessInfo | null {
  return () => {
    const known = [...providers.values()].flatMap((provider) => {
      try {
        return provider() ?? [];
      } catch {
        // Omit this agent, but keep the others.
        return [];
      }
    });
    return known.length === 0 ? null : accumulate(known);
  };
}

function accumulate(harnesses: CliProcessInfo[]): CliProcessInfo {
  const pids = harnesses.flatMap(({ running, pid }) => (running && pid !== undefined ? [pid] : []));
  const memories = harnesses.flatMap(({ memory }) => memory ?? []);
  const total = (field: keyof ProcessMemory) => memories.reduce((bytes, memory) => bytes + memory[field], 0);
  return {
    running: harnesses.some(({ running }) => running),
    ...(pids.length === 1 && { pid: pids[0] }),
    memory:
      memories.length === 0
        ? null
        : {
            rss: total('rss'),
            heapTotal: total('heapTotal'),
            heapUsed: total('heapUsed'),
            external: total('external'),
            arrayBuffers: total('arrayBuffers'),
          },
  };
}

interface Measured {
  memory: ProcessMemory | null;
  isRunning: boolean;
}

const measured = new Map<number, Measured>();

/** Returns the previous measurement and starts a new one. Always null on Windows. */
export function readProcessMemory(pid: number): ProcessMemory | null {
  if (process.platform === 'win32') return null;
  const entry = measured.get(pid) ?? { memory: null, isRunning: false };
  measured.set(pid, entry);
  if (!entry.isRunning) measure(pid, entry);
  return entry.memory;
}

/** Call this when the process has ended, because its id may be reused. */
export function clearProcessMemoryCache(pid: number): void {
  measured.delete(pid);
}

function measure(pid: number, entry: Measured): void {
  entry.isRunning = true;
  execFile('ps', ['-o', 'rss=', '-p', String(pid)], { timeout: PS_TIMEOUT_MS }, (error, stdout) => {
    const kilobytes = error ? 0 : Number(stdout.trim());
    entry.isRunning = false;
    entry.memory =
      Number.isInteger(kilobytes) && kilobytes > 0
        ? { rss: kilobytes * 1024, heapTotal: 0, heapUsed: 0, external: 0, arrayBuffers: 0 }
        : null;
  });
}
