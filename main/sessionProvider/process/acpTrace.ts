// Two diagnostics for the messages between the application and the agent. The trace file `logs/acp.jsonl` records
// the structure of every message, but never its content. The raw echo prints the agent's output to the console
// while debug logging is on.
import path from 'node:path';
import { isDebugLogging } from '@/main/core/logging';
import { RotatingFile } from '@/main/core/rotatingFile';
import { TOOL_KINDS, type ToolKind } from '@/shared/acp/protocol';
import { isFilledText, isRecord } from '@/shared/utils/unknownValues';
import { extractPromptErrorDiagnostics, type PromptErrorDiagnostics } from '../turnErrors';

export const MAX_ACP_LOG_BYTES = 10 * 1024 * 1024;
const ACP_LOG_FILE_NAME = 'acp.jsonl';
/** Lines are written in batches, so that many small messages don't cause many small writes. */
const FLUSH_DELAY_MS = 200;
const FLUSH_LINES = 500;

export type Direction = 'in' | 'out';

interface TracePart {
  type: string;
  /** The length of the block's text. */
  size?: number;
}

export interface AcpTraceRecord extends Partial<PromptErrorDiagnostics> {
  ts: string;
  dir: Direction;
  connection: string;
  seq: number;
  frameType: 'request' | 'notification' | 'response';
  method?: string;
  rpcId?: number | string;
  acpSessionId?: string;
  stopReason?: string;
  parts?: TracePart[];
  updateKind?: string;
  toolKind?: ToolKind;
}

// ---- The trace file

let traceFile: RotatingFile | undefined;
let lines: string[] = [];
let flushTimer: NodeJS.Timeout | undefined;

/** Starts the trace in `<dir>/logs`, or stops it if no folder is given. */
export function setAcpLogDir(dir: string | undefined): void {
  flushAcpTrace();
  traceFile?.close();
  const file = dir && path.join(dir, 'logs', ACP_LOG_FILE_NAME);
  traceFile = file ? new RotatingFile(file, { maxBytes: MAX_ACP_LOG_BYTES, whenMoveFails: 'truncate' }) : undefined;
  process.off('exit', flushAcpTrace);
  if (traceFile) process.on('exit', flushAcpTrace);
}

export function recordAcpTrace(record: AcpTraceRecord): void {
  if (!traceFile) return;
  lines.push(JSON.stringify(record));
  if (lines.length >= FLUSH_LINES) flushAcpTrace();
  else flushTimer ??= setTimeout(flushAcpTrace, FLUSH_DELAY_MS).unref();
}

export function flushAcpTrace(): void {
  clearTimeout(flushTimer);
  flushTimer = undefined;
  if (lines.length === 0) return;
  traceFile?.appendLine(lines.join('\n'));
  lines = [];
}

// ---- Records

export interface AcpClassifier {
  record(dir: Direction, message: unknown): void;
}

/** Traces the messages of one connection. Both directions share one sequence of numbers. */
export function createAcpClassifier(connection: string): AcpClassifier {
  let seq = 0;
  return {
    record(dir, message) {
      seq += 1;
      if (!traceFile || !isRecord(message)) return;
      const frameType = frameTypeOf(message);
      recordAcpTrace(describeMessage({ ts: new Date().toISOString(), dir, connection, seq, frameType }, message));
    },
  };
}

type Message = Record<string, unknown>;

function frameTypeOf(message: Message): AcpTraceRecord['frameType'] {
  if (message.method === undefined) return 'response';
  return message.id === undefined ? 'notification' : 'request';
}

export function describeMessage(record: AcpTraceRecord, message: Message): AcpTraceRecord {
  extractEnvelope(record, message);
  if (isRecord(message.params)) extractParams(record, message.params);
  if (isRecord(message.result)) extractResult(record, message.result);
  return record;
}

function extractEnvelope(record: AcpTraceRecord, { method, id, error }: Message): void {
  if (typeof method === 'string') record.method = method;
  if (typeof id === 'string' || typeof id === 'number') record.rpcId = id;
  if (isRecord(error)) Object.assign(record, extractPromptErrorDiagnostics(error));
}

function extractParams(record: AcpTraceRecord, params: Message): void {
  extractResult(record, params);
  setParts(record, params.prompt);
  if (isRecord(params.update)) extractUpdate(record, params.update);
}

function extractUpdate(record: AcpTraceRecord, update: Message): void {
  if (typeof update.sessionUpdate === 'string') record.updateKind = update.sessionUpdate;
  if (isFilledText(update.stopReason)) record.stopReason = update.stopReason;
  if ((TOOL_KINDS as readonly unknown[]).includes(update.kind)) record.toolKind = update.kind as ToolKind;
  setParts(record, update.content);
}

function extractResult(record: AcpTraceRecord, result: Message): void {
  if (isFilledText(result.sessionId)) record.acpSessionId = result.sessionId;
  if (isFilledText(result.stopReason)) record.stopReason = result.stopReason;
}

function setParts(record: AcpTraceRecord, blocks: unknown): void {
  if (blocks === undefined) return;
  const parts = (Array.isArray(blocks) ? blocks : [blocks]).filter(isRecord).map(partOf);
  if (parts.length > 0) record.parts = parts;
}

/** Returns the type and text length of a content block, or of the block inside a tool call's content item. */
function partOf(block: Message): TracePart {
  const inner = isRecord(block.content) ? block.content : block;
  const type = [inner.type, block.type].find((value) => typeof value === 'string') ?? 'unknown';
  return { type: type as string, ...(typeof inner.text === 'string' && { size: inner.text.length }) };
}

// ---- The raw echo

export const rawAcpDump = {
  isActive: (): boolean => isDebugLogging() || !!process.env.VEXEL_ACP_TRAFFIC,
  appendLine(line: string): void {
    if (rawAcpDump.isActive()) console.debug(`[traffic] ${line}`);
  },
};

const CREDENTIAL_START = /"credential"\s*:\s*"/;
const MASK = '***';

/** Masks exported credentials in a complete line. */
export const maskCredentials = (line: string): string =>
  line.replace(/("credential"\s*:\s*")(?:[^"\\]|\\.)*/g, `$1${MASK}`);

/** Masks exported credentials in a stream of JSON text, even if one is split between chunks. */
export class CredentialMask {
  /** The end of the last chunk if it may be the start of a credential's key or of an escape sequence. */
  private held = '';
  private inValue = false;

  push(chunk: string): string {
    let text = this.held + chunk;
    this.held = '';
    let shown = '';
    for (;;) {
      if (this.inValue) {
        const end = endOfValue(text);
        if (end < 0) {
          if (/(?<!\\)(?:\\\\)*\\$/.test(text)) this.held = '\\';
          return shown;
        }
        text = text.slice(end);
        this.inValue = false;
      }
      const start = CREDENTIAL_START.exec(text);
      if (!start) break;
      const valueAt = start.index + start[0].length;
      shown += text.slice(0, valueAt) + MASK;
      text = text.slice(valueAt);
      this.inValue = true;
    }
    const cut = startOfPartialKey(text);
    this.held = text.slice(cut);
    return shown + text.slice(0, cut);
  }
}

function endOfValue(text: string): number {
  for (let i = 0; i < text.length; i += 1) {
    if (text[i] === '\\') i += 1;
    else if (text[i] === '"') return i;
  }
  return -1;
}

function startOfPartialKey(text: string): number {
  // The key's opening quote is the last or second-to-last quote in the text.
  const last = text.lastIndexOf('"');
  for (const at of [last > 0 ? text.lastIndexOf('"', last - 1) : -1, last]) {
    if (at >= 0 && ('"credential"'.startsWith(text.slice(at)) || /^"credential"\s*:?\s*$/.test(text.slice(at))))
      return at;
  }
  return text.length;
}
