// Collects the contents of a report and sends them. Session files are always redacted.
import { loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { streamStoreForScope } from '@/ui/foundation/session/sessionStores';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { type FeedbackAttachment, sendFeedback } from '@/ui/foundation/telemetry/feedback';
import { redactHarnessJsonl } from './redaction/redactHarnessJsonl';
import { redactSessionJson } from './redaction/redactSessionJson';

export interface BugReportInput {
  message: string;
  includeSessionLogs: boolean;
  /** A PNG data URL. */
  screenshot: string | null;
}

export interface TextAttachment extends FeedbackAttachment {
  data: string;
}

const JSONL_CONTENT_TYPE = 'application/jsonl';

/** Redacting this much takes about ten milliseconds. */
const PIECE_BYTES = 500_000;
const LINE_END = 10;

/** Redacts a log in pieces, because that of a long session has many megabytes and the window must stay responsive. */
async function redactLongJsonl(raw: Uint8Array): Promise<string> {
  const decoder = new TextDecoder();
  const pieces: string[] = [];
  for (let start = 0; start < raw.length;) {
    const lineEnd = raw.indexOf(LINE_END, start + PIECE_BYTES);
    const end = lineEnd < 0 ? raw.length : lineEnd;
    pieces.push(redactHarnessJsonl(decoder.decode(raw.subarray(start, end))));
    start = end + 1;
    await new Promise((resolve) => setTimeout(resolve));
  }
  return pieces.filter(Boolean).join('\n');
}

const SESSION_FILE_SOURCES = [
  {
    extension: '.json',
    contentType: 'application/json',
    description: 'session JSON',
    async read(sessionId: string) {
      const raw = await ipc.readSessionJson(sessionId);
      return raw === null ? null : redactSessionJson(raw);
    },
  },
  {
    extension: '.jsonl',
    contentType: JSONL_CONTENT_TYPE,
    description: 'harness session JSONL',
    async read(sessionId: string) {
      const raw = await ipc.readHarnessSessionJsonl(sessionId);
      return raw === null ? null : redactLongJsonl(raw);
    },
  },
];

const activeSessionId = (): string | undefined =>
  streamStoreForScope(useUiStore.getState().activeAppMode).getState().activeSessionId;

/** Never rejects: files that can't be read are left out. */
async function collectRedactedSessionAttachments(sessionId: string): Promise<TextAttachment[]> {
  const attachments: TextAttachment[] = [];
  for (const { extension, contentType, description, read } of SESSION_FILE_SOURCES) {
    try {
      const data = await read(sessionId);
      if (data !== null) attachments.push({ filename: `${sessionId}${extension}`, data, contentType });
    } catch (error) {
      console.warn(`[bugReport] could not attach the ${description}:`, loggableError(error));
    }
  }
  return attachments;
}

/** Returns the session files exactly as they would be sent, or null if no session is on screen. */
export async function loadRedactedSessionLogs(): Promise<TextAttachment[] | null> {
  const sessionId = activeSessionId();
  return sessionId ? collectRedactedSessionAttachments(sessionId) : null;
}

function logContentTypeFor(filename: string): string {
  if (filename.endsWith('.jsonl')) return JSONL_CONTENT_TYPE;
  return filename.endsWith('.json') ? 'application/json' : 'text/plain';
}

/** Never rejects. */
async function collectLogAttachments(): Promise<FeedbackAttachment[]> {
  try {
    const files = await ipc.readLogDirFiles();
    return files.map(({ filename, data }) => ({ filename, data, contentType: logContentTypeFor(filename) }));
  } catch (error) {
    console.warn('[bugReport] could not attach the log files:', loggableError(error));
    return [];
  }
}

const BASE64_MARKER = ';base64,';

function dataUrlToBytes(dataUrl: string): Uint8Array {
  const marker = dataUrl.indexOf(BASE64_MARKER);
  if (marker < 0) return new TextEncoder().encode(dataUrl);
  return Uint8Array.from(atob(dataUrl.slice(marker + BASE64_MARKER.length)), (char) => char.charCodeAt(0));
}

/** Resolves once the report has been received, and otherwise rejects. */
export async function submitBugReport({ message, includeSessionLogs, screenshot }: BugReportInput): Promise<void> {
  const sessionId = activeSessionId();
  const attachments: FeedbackAttachment[] = [
    ...(sessionId && includeSessionLogs ? await collectRedactedSessionAttachments(sessionId) : []),
    ...(await collectLogAttachments()),
  ];
  if (screenshot) {
    attachments.push({ filename: 'screenshot.png', data: dataUrlToBytes(screenshot), contentType: 'image/png' });
  }
  await sendFeedback({
    message,
    ...(sessionId && { tags: { sessionId, sessionLogsIncluded: includeSessionLogs } }),
    attachments,
  });
}
