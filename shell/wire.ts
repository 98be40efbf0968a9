// How values travel between the main process and the page. Both are JSON speakers, and JSON knows neither bytes nor
// undefined: such values become small tagged records, and their bytes travel beside the text.
// Knows neither Node.js nor the page, since both halves use it.
import type { Shortcut, Size } from './contract';

export interface Packed {
  /** JSON text of the value. */
  json: string;
  /** Whether the text holds tagged records; without them it needs no second look. */
  tagged: boolean;
  bytes: Uint8Array[];
}

/** What a tagged record looks like; a record of the caller's own that has this key is wrapped in one. */
const TAG = '$';
type Tagged =
  | { [TAG]: 'undefined' }
  | { [TAG]: 'number'; is: string }
  | { [TAG]: 'bytes' | 'buffer'; at: number }
  | { [TAG]: 'record'; is: Record<string, unknown> };

export function pack(value: unknown): Packed {
  if (isPlainJson(value)) return { json: JSON.stringify(value), tagged: false, bytes: [] };
  const bytes: Uint8Array[] = [];
  return { json: JSON.stringify(tag(value, bytes)), tagged: true, bytes };
}

/** `parsed` is what the JSON text gave. */
export function unpack(parsed: unknown, tagged: boolean | undefined, bytes: Uint8Array[]): unknown {
  return tagged ? untag(parsed, bytes) : parsed;
}

function isPlainJson(value: unknown): boolean {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return true;
    case 'number':
      return Number.isFinite(value);
    case 'object':
      if (value === null) return true;
      if (Array.isArray(value)) return value.every(isPlainJson);
      if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return false;
      if (TAG in value) return false;
      for (const key in value) if (!isPlainJson((value as Record<string, unknown>)[key])) return false;
      return true;
    default:
      return false;
  }
}

function tag(value: unknown, bytes: Uint8Array[]): unknown {
  if (typeof value === 'number' && !Number.isFinite(value))
    return { [TAG]: 'number', is: String(value) } satisfies Tagged;
  if (value === null || typeof value === 'string' || typeof value === 'boolean' || typeof value === 'number')
    return value;
  if (typeof value !== 'object') return { [TAG]: 'undefined' } satisfies Tagged;
  if (value instanceof ArrayBuffer)
    return { [TAG]: 'buffer', at: bytes.push(new Uint8Array(value)) - 1 } satisfies Tagged;
  if (ArrayBuffer.isView(value)) {
    const view = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
    return { [TAG]: 'bytes', at: bytes.push(view) - 1 } satisfies Tagged;
  }
  if (Array.isArray(value)) return Array.from(value, (item) => tag(item, bytes));
  if ('toJSON' in value && typeof value.toJSON === 'function') return tag(value.toJSON(), bytes);
  const record = Object.fromEntries(Object.entries(value).map(([key, item]) => [key, tag(item, bytes)]));
  return TAG in value ? ({ [TAG]: 'record', is: record } satisfies Tagged) : record;
}

function untag(value: unknown, bytes: Uint8Array[]): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map((item) => untag(item, bytes));
  if (!(TAG in value)) return untagRecord(value, bytes);
  const tagged = value as Tagged;
  switch (tagged[TAG]) {
    case 'number':
      return Number(tagged.is);
    case 'bytes':
      return bytes[tagged.at];
    case 'buffer': {
      const part = bytes[tagged.at]!;
      return part.buffer.slice(part.byteOffset, part.byteOffset + part.byteLength);
    }
    case 'record':
      return untagRecord(tagged.is, bytes);
    default:
      return undefined;
  }
}

// Object.fromEntries makes own keys of any name, `__proto__` included.
function untagRecord(value: object, bytes: Uint8Array[]): Record<string, unknown> {
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, untag(item, bytes)]));
}

// --- The messages themselves

interface Value {
  value?: unknown;
  tagged?: boolean;
  /** Base64 of each part of bytes. */
  bytes?: string[];
}

/** Main process to page, in the order in which they were sent. */
export type MessageToPage =
  | ({ push: string } & Value)
  | ({ reply: number } & Value)
  | { refuse: number; message: string }
  /**
   * The message itself is large and waits under this address of the page's origin; `reply` when it is one. Those behind it
   * may overtake it when it is `unordered`.
   */
  | { fetch: string; reply?: number; unordered?: boolean };

/** Page to main process. A number asks for a reply. */
export type MessageToMain = { channel: string; ask?: number } & Value;

/** The page finds its way to the main process under this global name, and takes it away at once. */
export const BINDING = 'vexelShellPort';
/** Under this symbol the page leaves the function that receives messages, until the main process has taken hold of it. */
export const INBOX = 'vexel.shell.inbox';
/** Large messages wait below this path of the page's origin. */
export const BODY_PATH = '/.shell/';
/**
 * They are fetched in parts of this length, with a shorter one at the end: the window stands still while it takes one in,
 * and for 100 MB at once the browser stops listening.
 */
export const BODY_PART_BYTES = 2 * 1024 * 1024;

/** Channels between the shell's own two halves; the application's names never begin like this. */
export const OWN_CHANNEL = '#';

/** A shortcut that the main process acts on, before the page or only where the page leaves the key alone. */
export interface WatchedShortcut extends Shortcut {
  id: number;
  first: boolean;
  /** Only while this embedded view has the focus. */
  view?: number;
}

/** What the page sees of its window. */
export interface WindowReport extends Size {
  focused: boolean;
  dark: boolean;
}

/** A context menu for the page to draw. */
export interface MenuView {
  id: number;
  x: number;
  y: number;
  items: ({ separator: true } | { separator?: false; label: string; enabled: boolean; checked: boolean })[];
}

/** A notification for the page to show. */
export interface NotificationView {
  id: number;
  title: string;
  body: string;
  /** A data address. */
  icon?: string;
}

/** What became of one; the reason comes with a failure. */
export interface NotificationReport {
  id: number;
  event: 'shown' | 'click' | 'close' | 'failed';
  reason?: string;
}

/** A folder as the drawn file dialog shows it. */
export interface FolderView {
  path: string;
  /** Null at the top. */
  parent: string | null;
  entries: { name: string; path: string; isFolder: boolean }[];
}

/** A large message: length of its text, text, then each part of bytes with its length before it. */
export function joinBody(text: Uint8Array, bytes: Uint8Array[]): Uint8Array {
  const parts = [text, ...bytes];
  const body = new Uint8Array(parts.reduce((sum, part) => sum + 4 + part.byteLength, 0));
  const view = new DataView(body.buffer);
  let at = 0;
  for (const part of parts) {
    view.setUint32(at, part.byteLength);
    body.set(part, at + 4);
    at += 4 + part.byteLength;
  }
  return body;
}

export function splitBody(body: ArrayBuffer): { text: Uint8Array; bytes: Uint8Array<ArrayBuffer>[] } {
  const view = new DataView(body);
  const parts: Uint8Array<ArrayBuffer>[] = [];
  for (let at = 0; at < body.byteLength;) {
    const length = view.getUint32(at);
    // A copy, so that one kept part does not keep the whole message in memory.
    parts.push(new Uint8Array(body.slice(at + 4, at + 4 + length)));
    at += 4 + length;
  }
  const [text = new Uint8Array(), ...bytes] = parts;
  return { text, bytes };
}
