// The formats of a memory sample: the context of later crash reports, a breadcrumb, and a line of the trend file.
import type { HeapInfo, HeapSpaceInfo } from 'node:v8';
import type { ProcessFigures } from '@/shell/contract';
import type { Breadcrumb } from '../crashReports';
import type { getAcpTransportStats, getAllocCounterStats } from './counters';
import type { CliProcessInfo, ProcessMemory } from './harnessMemory';
import type { SessionTags } from './sessionTags';

/**
 * One raw reading, taken once by takeSample and then passed to all three formats, so their figures
 * describe the same moment. Units are converted only when formatting.
 */
export interface MemorySample {
  main: ProcessMemory;
  heap: HeapInfo;
  heapSpaces: HeapSpaceInfo[];
  /**
   * Sizes are in bytes. The list is empty if the shell could not be read.
   */
  processes: ProcessFigures[];
  /**
   * Empty while crash reports are off. A process without an entry is reported without a session.
   */
  tags: SessionTags;
  /**
   * Null means that there is no CLI process to report. A running process whose memory isn't known
   * has a null `memory` instead.
   */
  cli: CliProcessInfo | null;
  transport: ReturnType<typeof getAcpTransportStats>;
  alloc: ReturnType<typeof getAllocCounterStats>;
}

const MIB = 1024 * 1024;
/**
 * Rounds to the nearest whole number, so anything below 524,288 bytes becomes 0 and 1.5 MiB
 * becomes 2.
 */
const toMb = (bytes: number): number => Math.round(bytes / MIB);

/**
 * Adds up bytes and returns KB without rounding. snapshotMemory compares the result with a
 * threshold in the same unit, so the two must change together. An empty list gives 0.
 */
export const totalWorkingSetKb = ({ processes }: MemorySample): number =>
  processes.reduce((total, { workingSet }) => total + workingSet, 0) / 1024;

/**
 * Keeps byte counts exact, except in the text for processes and heap spaces, which is rounded to
 * megabytes. A null `cli` makes `cli_child` null as a whole.
 */
export function toCrashContext(sample: MemorySample): Record<string, unknown> {
  const { main, heap, heapSpaces, cli, transport, alloc } = sample;
  return {
    main_heap: memoryFields(main),
    per_process: Object.fromEntries(
      buildPerProcessBreakdown(sample).map(({ type, pid, name, working_set_kb, peak_working_set_kb, session_id }) => {
        // Both parts are optional. Filtering out the empty ones avoids stray commas: a named
        // process without a session gives "1MB (peak 2MB), name=network".
        const extras = [name && `name=${name}`, session_id && `session=${session_id}`].filter(Boolean);
        // The breakdown is in KB but toMb expects bytes, hence the factor: 102,400 KB becomes
        // 100MB.
        const size = `${toMb(working_set_kb * 1024)}MB (peak ${toMb(peak_working_set_kb * 1024)}MB)`;
        // The pid keeps processes of the same type apart, because Object.fromEntries would keep
        // only the last of several equal keys.
        return [`${type} pid=${pid}`, [size, ...extras].join(', ')];
      }),
    ),
    cli_child: cli && { running: cli.running, pid: cli.pid ?? null, ...memoryFields(cli.memory) },
    acp_transport: {
      stdout_bytes_total: transport.totals.stdoutBytes,
      stderr_bytes_total: transport.totals.stderrBytes,
      messages_total: transport.totals.messages,
      stdout_bytes_delta: transport.deltas.stdoutBytes,
      stderr_bytes_delta: transport.deltas.stderrBytes,
      messages_delta: transport.deltas.messages,
    },
    total_working_set_kb: totalWorkingSetKb(sample),
    heap_statistics: {
      total_heap_size_bytes: heap.total_heap_size,
      total_heap_size_executable_bytes: heap.total_heap_size_executable,
      total_physical_size_bytes: heap.total_physical_size,
      total_available_size_bytes: heap.total_available_size,
      used_heap_size_bytes: heap.used_heap_size,
      heap_size_limit_bytes: heap.heap_size_limit,
      malloced_memory_bytes: heap.malloced_memory,
      peak_malloced_memory_bytes: heap.peak_malloced_memory,
      external_memory_bytes: heap.external_memory,
      number_of_native_contexts: heap.number_of_native_contexts,
      number_of_detached_contexts: heap.number_of_detached_contexts,
    },
    heap_spaces: Object.fromEntries(
      heapSpaces.map((space) => [space.space_name, `${toMb(space.space_used_size)}MB/${toMb(space.space_size)}MB`]),
    ),
    alloc_counters: alloc,
  };
}

/**
 * Unlike the crash context, this shows missing CLI memory as 0. With `cli_running` true, a 0 can
 * therefore mean that the figure is unknown.
 */
export function toBreadcrumb(sample: MemorySample): Breadcrumb {
  const { main, heap, cli, transport, alloc, processes } = sample;
  // Rounds the sum, not each process: three processes of 0.4 MiB give 1, where rounding each one
  // first would give 0.
  const total = toMb(totalWorkingSetKb(sample) * 1024);
  const used = toMb(main.heapUsed);
  const cliRss = toMb(cli?.memory?.rss ?? 0);
  // `process_count` covers every process, while `tagged_sessions` leaves out those without a
  // session by mapping them to an empty array.
  return {
    category: 'memory',
    level: 'info',
    message: `Memory snapshot: total=${total}MB heap=${used}MB cli=${cliRss}MB`,
    data: {
      total_working_set_mb: total,
      main_heap_used_mb: used,
      cli_rss_mb: cliRss,
      cli_running: cli?.running ?? false,
      cli_pid: cli?.pid ?? null,
      process_count: processes.length,
      tagged_sessions: buildPerProcessBreakdown(sample).flatMap(({ pid, type, session_id }) =>
        session_id ? [{ pid, type, session_id }] : [],
      ),
      acp_stdout_delta: transport.deltas.stdoutBytes,
      acp_stderr_delta: transport.deltas.stderrBytes,
      acp_messages_delta: transport.deltas.messages,
      heap_spaces_used_mb: usedHeapSpaces(sample),
      external_mb: toMb(heap.external_memory),
      malloced_mb: toMb(heap.malloced_memory),
      alloc_deltas_bytes: alloc.deltas_bytes,
    },
  };
}

/**
 * JSON.stringify without indentation escapes line breaks inside strings, so a sample takes up
 * exactly one line of the file. Process, session and CLI figures are left out.
 */
export const toTrendLine = (sample: MemorySample, time: Date): string =>
  JSON.stringify({
    ts: time.toISOString(),
    main_heap: memoryFields(sample.main),
    heap_spaces_used_mb: usedHeapSpaces(sample),
    external_mb: toMb(sample.heap.external_memory),
    malloced_mb: toMb(sample.heap.malloced_memory),
    alloc_totals_bytes: sample.alloc.totals_bytes,
    alloc_deltas_bytes: sample.alloc.deltas_bytes,
  });

/**
 * Joins the processes with their tags by pid, in the order of the list. `session_id` is undefined
 * for a process without a tag, and both callers check for that.
 */
const buildPerProcessBreakdown = ({ processes, tags }: MemorySample) =>
  processes.map(({ type, pid, name, workingSet, peakWorkingSet }) => ({
    type,
    pid,
    name,
    working_set_kb: workingSet / 1024,
    peak_working_set_kb: peakWorkingSet / 1024,
    session_id: tags.get(pid)?.session_id,
  }));

const usedHeapSpaces = ({ heapSpaces }: MemorySample): Record<string, number> =>
  Object.fromEntries(heapSpaces.map((space) => [space.space_name, toMb(space.space_used_size)]));

/**
 * Null input gives the same five fields, each set to null, so the shape doesn't depend on whether
 * memory was measured. `??` keeps a real 0.
 */
const memoryFields = (memory: ProcessMemory | null) => ({
  rss_bytes: memory?.rss ?? null,
  heap_total_bytes: memory?.heapTotal ?? null,
  heap_used_bytes: memory?.heapUsed ?? null,
  external_bytes: memory?.external ?? null,
  array_buffers_bytes: memory?.arrayBuffers ?? null,
});
