// What a measurement says, how it is taken, and the table in which it is printed.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';

export interface Measurement {
  name: string;
  value: number;
  unit: 'ms' | 'MB';
  /** The bare thing on the same machine, a moment apart. */
  base?: number;
  /** What the value, or its ratio to the bare thing, should not exceed. */
  aim?: { value: number } | { ratio: number };
  note?: string;
}

/** Milliseconds since 1970 with their fractions: comparable between the processes of one machine. */
export const wallClock = (): number => performance.timeOrigin + performance.now();

export async function timed(work: () => unknown): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

export function percentile(values: readonly number[], share: number): number {
  const sorted = [...values].sort((one, other) => one - other);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN;
}

export const median = (values: readonly number[]): number => percentile(values, 0.5);

/** Both by turns, and the best of each: whatever else the machine does can only add to the time. */
export async function bestOf(
  runs: number,
  measured: () => Promise<number>,
  compared: () => Promise<number>,
): Promise<{ value: number; base: number }> {
  let value = Infinity;
  let base = Infinity;
  for (let run = 0; run < runs; run++) {
    base = Math.min(base, await compared());
    value = Math.min(value, await measured());
  }
  return { value, base };
}

/** Two pieces of work in this process, with the ratio that the first should stay within. */
export async function compare(
  name: string,
  aim: number,
  measured: () => unknown,
  compared: () => unknown,
): Promise<Measurement> {
  const best = await bestOf(
    8,
    () => timed(measured),
    () => timed(compared),
  );
  return { name, unit: 'ms', ...best, aim: { ratio: aim } };
}

const folders = new Set<string>();

export async function inTemporaryFolder<T>(work: (dir: string) => Promise<T>): Promise<T> {
  const dir = fs.mkdtempSync(path.join(os.tmpdir(), 'vexel-bench-'));
  folders.add(dir);
  try {
    return await work(dir);
  } finally {
    removeFolder(dir);
  }
}

function removeFolder(dir: string): void {
  // A browser may still be writing when its window is gone.
  fs.rmSync(dir, { recursive: true, force: true, maxRetries: 10 });
  folders.delete(dir);
}

/** For a run that is cut short. */
export const removeFolders = (): void => folders.forEach(removeFolder);

const figure = (value: number | undefined, unit = ''): string =>
  value === undefined ? '' : `${value.toFixed(value < 10 ? 2 : value < 100 ? 1 : 0)}${unit}`;

export function isOver({ value, base = Number.NaN, aim }: Measurement): boolean {
  if (!aim) return false;
  return 'ratio' in aim ? !(value / base <= aim.ratio) : !(value <= aim.value);
}

const WIDTHS = [58, 10, 10, 7, 10, 5] as const;

const row = ([name = '', ...cells]: string[]): string =>
  [
    name.padEnd(WIDTHS[0]),
    ...cells.map((cell, index) => (index < 4 ? cell.padStart(WIDTHS[index + 1] ?? 0) : `  ${cell}`)),
  ]
    .join('')
    .trimEnd();

export const TABLE_HEAD = row(['', 'value', 'bare', 'ratio', 'aim', '']);

export function tableRow(measurement: Measurement): string {
  const { name, value, unit, base, aim, note = '' } = measurement;
  const limit = aim && ('ratio' in aim ? `≤ ${aim.ratio}×` : `≤ ${aim.value} ${unit}`);
  return row([
    name,
    figure(value, ` ${unit}`),
    figure(base, ` ${unit}`),
    base === undefined ? '' : `${figure(value / base)}×`,
    limit ?? '',
    aim ? (isOver(measurement) ? 'OVER' : 'ok') : '',
    note,
  ]);
}
