// Reduces one of the agent's logs to what the search needs: its messages, and hints about the kind of work.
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
  /** The message's id in the log. */
  id: string | null;
  /** The position of the message's line in the log, in bytes. */
  start: number;
  end: number;
}

/** A message of the user or the agent. Its text is read from the log when it is shown. */
export interface SearchPart extends MessagePlace {
  /** The normalised text, which is searched. */
  normalized: string;
  /** Whether the text can be searched character by character. */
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
  /** This is the log of a subagent, not a conversation of its own. */
  hasSubagentMarker: boolean;
  first?: MessagePlace;
  last?: MessagePlace;
  toolCalls: number;
  /** The number of tool calls that change something. */
  writeTools: number;
}

const WRITE_TOOL = /(?<![a-z])(edit|write|bash|apply_patch|multiedit)(?![a-z])/i;

/**
 * How the agent begins the result of a tool call. Most of a log consists of such results, which aren't searched, so
 * their lines aren't parsed. The exceptions are lines on which another record follows one that was cut off, and lines
 * whose time isn't at the beginning.
 */
const TOOL_RESULT = /^\{(?:"\w+":(?:"[^"\\]*"|null),)*"message":\{"role":"toolResult",/;
const FOLLOWING_RECORD = /.\{"type":"(?:session|message|custom)/;
const TIMESTAMP = /"timestamp":"([^"]*)"/;

/** A file or a long text that was sent with a prompt. Its special characters are escaped by `escapeXml`. */
const ATTACHMENT = /<attachment [^<]*/g;
const ENTITIES: Readonly<Record<string, string>> = {
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&apos;': "'",
};

const searchableText = (content: unknown[]): string =>
  readBlocks({ role: '', content }).text.replace(ATTACHMENT, (escaped) =>
    escaped.replace(/&\w+;/g, (entity) => ENTITIES[entity] ?? entity),
  );

/**
 * Reads the lines of a log in the file's order. Unlike the parser for conversations, it also reads lines without a
 * time.
 */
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
    if (time && !FOLLOWING_RECORD.test(line)) return this.addTime(time);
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
    const text = searchableText(content);
    if (!text) return;
    doc.first ??= place;
    doc.last = place;
    const normalized = normalizeSearchText(text);
    const { id, start, end } = place;
    // Not spread: searching objects that were created by spreading takes one and a half times as long.
    this.take({ id, start, end, normalized, isLiteral: isLiteral(normalized) });
  }
}

/** Returns the text of a line whose message was passed to `take`. */
export function textOfLine(line: string): string {
  const record = parseLastRecord(line);
  const message = isRecord(record) ? record.message : undefined;
  return isRecord(message) && Array.isArray(message.content) ? searchableText(message.content) : '';
}

/** Chooses the mode for a conversation that was started outside the application. */
export function inferScope({ cwd, toolCalls, writeTools }: SearchDoc): SessionScope {
  if (cwd === os.homedir()) return writeTools >= 5 && toolCalls >= 10 ? 'code' : 'chat';
  if (cwd === null) return writeTools >= 1 || toolCalls >= 10 ? 'code' : 'chat';
  return 'code';
}
