// One log of the agent as the search needs it: what was said, and what tells the kind of work.
import os from 'node:os';
import path from 'node:path';
import { VEXEL_SUBAGENT_SESSION_EVENT } from '@/shared/acp/sessionLog';
import type { SessionScope } from '@/shared/types/session';
import { normalizeSearchText } from '@/shared/utils/searchText';
import { asText, isRecord } from '@/shared/utils/unknownValues';
import { parseLastRecord } from '../harnessLog';
import { readBlocks } from '../logRecords';
import { isLiteral } from './query';

export interface MessagePlace {
  /** The log's id of the message. */
  id: string | null;
  /** Where its line is in the log, in bytes. */
  start: number;
  end: number;
}

/** A message of the user or the agent. Its text is read from the log when it is shown. */
export interface SearchPart extends MessagePlace {
  /** The text as it is searched. */
  normalized: string;
  /** Whether a word can be looked for in it letter for letter. */
  isLiteral: boolean;
}

export interface SearchDoc {
  /** The log's path. */
  file: string;
  harnessSessionId: string;
  title: string | null;
  cwd: string | null;
  /** Epoch milliseconds of the latest line; 0 when no line has a time. */
  lastTs: number;
  /** The log of a subagent, which is no conversation of its own. */
  hasSubagentMarker: boolean;
  first?: MessagePlace;
  last?: MessagePlace;
  toolCalls: number;
  /** How many of them change something. */
  writeTools: number;
}

const WRITE_TOOL = /(?<![a-z])(edit|write|bash|apply_patch|multiedit)(?![a-z])/i;

/**
 * How the harness begins the result of a tool: most of a log are such results, which nobody searches, so they are not
 * parsed. Only a record behind one that was cut off may hold more, or the time, where it stands elsewhere.
 */
const TOOL_RESULT = /^\{(?:"\w+":(?:"[^"\\]*"|null),)*"message":\{"role":"toolResult",/;
const RECORD_BEHIND = /.\{"type":"(?:session|message|custom)/;
const TIMESTAMP = /"timestamp":"([^"]*)"/;

/** Takes the lines of a log in the file's order. Unlike a conversation, it also reads lines without a time. */
export class SearchDocParser {
  readonly doc: SearchDoc;

  constructor(
    file: string,
    private readonly take: (part: SearchPart) => void,
  ) {
    this.doc = {
      file,
      harnessSessionId: path.basename(file, '.jsonl'),
      title: null,
      cwd: null,
      lastTs: 0,
      hasSubagentMarker: false,
      toolCalls: 0,
      writeTools: 0,
    };
  }

  add(line: string, start: number, end: number): void {
    const [, time] = TIMESTAMP.exec(TOOL_RESULT.exec(line)?.[0] ?? '') ?? [];
    if (time && !RECORD_BEHIND.test(line)) return this.addTime(time);
    const record = line.trim() && parseLastRecord(line);
    if (!isRecord(record)) return;
    const { doc } = this;
    const { type, message, customType, timestamp } = record;
    if (message !== undefined && !isRecord(message)) return;

    if (customType === VEXEL_SUBAGENT_SESSION_EVENT) doc.hasSubagentMarker = true;
    this.addTime(timestamp);
    if (type === 'session') {
      doc.harnessSessionId = asText(record.id) ?? doc.harnessSessionId;
      doc.cwd = asText(record.cwd) ?? doc.cwd;
    } else if (type === 'session_info') {
      doc.title = asText(record.name) ?? doc.title;
    } else if (type === 'message' && message) {
      this.addMessage(message, { id: asText(record.id) ?? null, start, end });
    }
  }

  private addTime(timestamp: unknown): void {
    const time = typeof timestamp === 'string' ? Date.parse(timestamp) : 0;
    if (time > this.doc.lastTs) this.doc.lastTs = time;
  }

  private addMessage({ role, content }: Record<string, unknown>, place: MessagePlace): void {
    if ((role !== 'user' && role !== 'assistant') || !Array.isArray(content)) return;
    const { doc } = this;
    if (role === 'assistant') {
      const calls = content.filter((block) => isRecord(block) && block.type === 'toolCall');
      doc.toolCalls += calls.length;
      doc.writeTools += calls.filter(({ name }) => typeof name === 'string' && WRITE_TOOL.test(name)).length;
    }
    const { text } = readBlocks({ role, content });
    if (!text) return;
    doc.first ??= place;
    doc.last = place;
    const normalized = normalizeSearchText(text);
    const { id, start, end } = place;
    // Not spread: the search takes half as long again over objects that were made so.
    this.take({ id, start, end, normalized, isLiteral: isLiteral(normalized) });
  }
}

/** What a line says, when it is one whose message was handed over. */
export function textOfLine(line: string): string {
  const record = parseLastRecord(line);
  const message = isRecord(record) ? record.message : undefined;
  return isRecord(message) && Array.isArray(message.content)
    ? readBlocks({ role: '', content: message.content }).text
    : '';
}

/** The mode in which a conversation opens that was begun outside the application. */
export function inferScope({ cwd, toolCalls, writeTools }: SearchDoc): SessionScope {
  if (cwd === os.homedir()) return writeTools >= 5 && toolCalls >= 10 ? 'code' : 'chat';
  if (cwd === null) return writeTools >= 1 || toolCalls >= 10 ? 'code' : 'chat';
  return 'code';
}
