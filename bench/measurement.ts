// Defines a measurement, takes it, and prints it as a row of a table.
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';

export interface Measurement {
  name: string;
  value: number;
  unit: 'ms' | 'MB';
  /** The baseline, measured on the same machine at almost the same time. */
  base?: number;
  /** The limit for the value, or for its ratio to the baseline. */
  aim?: { value: number } | { ratio: number };
  note?: string;
}

/** Returns milliseconds since 1970 with fractions, which are comparable between the processes of one machine. */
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

/** Runs both alternately and returns the best time of each, because other work on the machine can only add time. */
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

/** Compares two pieces of work in this process. `aim` limits the ratio of their times. */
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
  // A browser may still be writing files after its window has closed.
  fs.rmSync(dir, { recursive: true, force: true, maxRetries: 10 });
  folders.delete(dir);
}

/** Called when a run is interrupted. */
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

export const TABLE_HEAD = row(['', 'value', 'baseline', 'ratio', 'aim', '']);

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
