// Defines how values travel between the main process and the page. Both sides use JSON, which supports neither bytes
// nor `undefined`. Such values are replaced with small tagged objects, and their bytes are sent separately. Both sides
// import this file, so it must use neither Node.js nor the DOM.
import type { Shortcut, Size } from './contract';

export interface Packed {
  /** The value as JSON text. */
  json: string;
  /** Whether the text contains tagged objects. Without them, the parsed JSON can be used directly. */
  tagged: boolean;
  bytes: Uint8Array[];
}

/**
 * The key that identifies a tagged object. An object of the application that happens to contain this key is wrapped in
 * a tagged one.
 */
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

/** Restores a value; `parsed` is the parsed JSON text. */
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
    case 'undefined':
    case 'bigint':
    case 'symbol':
    case 'function':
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
    case 'undefined':
      return undefined;
  }
}

// Don't assign the properties one by one: assigning to the key `__proto__` would change the object's prototype.
function untagRecord(value: object, bytes: Uint8Array[]): Record<string, unknown> {
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, untag(item, bytes)]));
}

// --- Messages

interface Value {
  value?: unknown;
  tagged?: boolean;
  /** Each part of the bytes as base64. */
  bytes?: string[];
}

/** Messages from the main process to the page, in the order in which they were sent. */
export type MessageToPage =
  | ({ push: string } & Value)
  | ({ reply: number } & Value)
  | { refuse: number; message: string }
  /**
   * The actual message is large and can be fetched from this address on the page's origin. `reply` is set if it is a
   * reply. If it is `unordered`, later messages may overtake it.
   */
  | { fetch: string; reply?: number; unordered?: boolean };

/** Messages from the page to the main process. `ask` contains the number of a request that needs a reply. */
export type MessageToMain = { channel: string; ask?: number } & Value;

/** The global function with which the page reaches the main process. The page deletes it immediately. */
export const BINDING = 'vexelShellPort';
/** Under this symbol, the page stores the function that receives messages, until the main process has taken it. */
export const INBOX = 'vexel.shell.inbox';
/** Large messages are served below this path on the page's origin. */
export const BODY_PATH = '/.shell/';
/**
 * Large messages are fetched in parts of this length, because the window freezes while it receives a part, and the
 * browser stops responding if it receives 100 MB at once.
 */
export const BODY_PART_BYTES = 2 * 1024 * 1024;

/**
 * The prefix of the channels that the shell's two sides use themselves; the application's channels never begin with it.
 */
export const OWN_CHANNEL = '#';

/** A shortcut that the main process handles, either before the page or only if the page ignores the key. */
export interface WatchedShortcut extends Shortcut {
  id: number;
  first: boolean;
  /** Only while the embedded view with this id has the focus. */
  view?: number;
}

/** What the page knows about its window. */
export interface WindowReport extends Size {
  focused: boolean;
  dark: boolean;
}

/** A context menu that the page should show. */
export interface MenuView {
  id: number;
  x: number;
  y: number;
  items: ({ separator: true } | { separator?: false; label: string; enabled: boolean; checked: boolean })[];
}

/** A notification that the page should show. */
export interface NotificationView {
  id: number;
  title: string;
  body: string;
  /** A `data:` URL. */
  icon?: string;
}

/** What has happened to a notification; `reason` is set if it failed. */
export interface NotificationReport {
  id: number;
  event: 'shown' | 'click' | 'close' | 'failed';
  reason?: string;
}

/** The content of a folder for the file dialog in the page. */
export interface FolderView {
  path: string;
  /** Null for a root folder. */
  parent: string | null;
  entries: { name: string; path: string; isFolder: boolean }[];
}

/** Builds the body of a large message: the text and then each part of the bytes, each preceded by its length. */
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
    // Copy the part, so that keeping it doesn't keep the whole message in memory.
    parts.push(new Uint8Array(body.slice(at + 4, at + 4 + length)));
    at += 4 + length;
  }
  const [text = new Uint8Array(), ...bytes] = parts;
  return { text, bytes };
}
