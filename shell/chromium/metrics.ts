// Measures the memory use of the application's processes. The browser lists its processes, and the operating system
// reports their sizes.
import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';
import type { Metrics, ProcessFigures } from '../contract';
import type { Session } from './connection';

const run = promisify(execFile);

const TYPES: Record<string, ProcessFigures['type']> = { browser: 'window', renderer: 'page', GPU: 'gpu' };

interface BrowserProcessInfo {
  type: string;
  id: number;
}

/** Returns the processes of a browser; none if it has exited. */
export async function listProcesses(browser: Session | undefined): Promise<BrowserProcessInfo[]> {
  const answer = await browser?.send('SystemInfo.getProcessInfo').catch(() => undefined);
  return (answer?.processInfo as BrowserProcessInfo[] | undefined) ?? [];
}

export class ProcessMetrics implements Metrics {
  /** The maximum memory use of each process so far. Only Linux reports this value itself. */
  private readonly peaks = new Map<number, number>();

  constructor(private readonly listProcesses: () => Promise<BrowserProcessInfo[]>) {}

  async read(): Promise<ProcessFigures[]> {
    const known: Pick<ProcessFigures, 'type' | 'name' | 'pid'>[] = [
      { type: 'main', pid: process.pid },
      ...(await this.listProcesses()).map(({ type, id }) =>
        TYPES[type] ? { type: TYPES[type], pid: id } : { type: 'utility' as const, name: type, pid: id },
      ),
    ];
    const sizes = await readSizes(known.map(({ pid }) => pid));
    return known.flatMap(({ pid, ...kind }) => {
      const size = sizes.get(pid);
      if (!size) return [];
      const peak = Math.max(size.peak, this.peaks.get(pid) ?? 0);
      this.peaks.set(pid, peak);
      return [{ ...kind, pid, workingSet: size.now, peakWorkingSet: peak }];
    });
  }
}

type Sizes = Map<number, { now: number; peak: number }>;

async function readSizes(pids: number[]): Promise<Sizes> {
  const sizes: Sizes = new Map();
  const add = (pid: number, kilobytes: number, peak = kilobytes) =>
    sizes.set(pid, { now: kilobytes * 1024, peak: peak * 1024 });
  if (process.platform === 'linux') {
    for (const pid of pids) {
      // A process may have ended since it was listed.
      const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '');
      const field = (name: string) => Number(new RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(status)?.[1] ?? 0);
      if (status) add(pid, field('VmRSS'), field('VmHWM'));
    }
    return sizes;
  }
  const isWindows = process.platform === 'win32';
  const print = 'ForEach-Object { "$($_.Id) $($_.WorkingSet64 / 1KB)" }';
  const script = `Get-Process -Id ${pids.join(',')} -ErrorAction SilentlyContinue | ${print}`;
  const { stdout } = isWindows
    ? await run('powershell.exe', ['-NoProfile', '-Command', script])
    : await run('ps', ['-o', 'pid=,rss=', '-p', pids.join(',')]).catch(() => ({ stdout: '' }));
  for (const line of stdout.trim().split('\n')) {
    const [pid, kilobytes] = line.trim().split(/\s+/).map(Number);
    if (pid && kilobytes) add(pid, kilobytes);
  }
  return sizes;
}
