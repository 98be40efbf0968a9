// Everything that leaves for the crash-report service passes here, the reports of both halves alike: errors, what users
// write, logs, traces and profiles. The client's own hook would see errors alone.
import type { Contexts, Envelope, EnvelopeItem, Event, SerializedLogContainer } from '@sentry/core';
import { beforeSend } from '@/shared/utils/crashEvents';
import { redactFramePath, redactText } from '@/shared/utils/redactPaths';
import { isRecord } from '@/shared/utils/unknownValues';

const FILE_KEYS = new Set(['abs_path', 'filename', 'code_file']);
/** The machine's and the network's names, and what a program's variables held. A module is named after its path. */
const PRIVATE_KEYS = new Set(['server_name', 'server.address', 'ip_address', 'module', 'modules', 'vars']);
const EVENT_TYPES = new Set<string>(['event', 'transaction', 'feedback']);

/**
 * Goes through everything, so that no kind of item, and no member that a later version adds, slips by. What was
 * printed may be a record by file, so names are looked at, too.
 */
function redacted<T>(value: T, name?: string): T;
function redacted(value: unknown, name = ''): unknown {
  if (typeof value === 'string') return FILE_KEYS.has(name) ? redactFramePath(value) : redactText(value);
  if (Array.isArray(value)) return value.map((member) => redacted(member, name));
  if (!isRecord(value)) return value;
  const members = Object.entries(value).filter(([key]) => !PRIVATE_KEYS.has(key));
  return Object.fromEntries(members.map(([key, member]) => [redactText(key), redacted(member, key)]));
}

function filterEvent(event: Event, contexts?: Contexts): Event {
  const feedback = event.contexts?.feedback;
  const safe = redacted(beforeSend({ ...event, contexts: { ...contexts, ...event.contexts } }));
  // What somebody wrote to the makers goes as it was typed.
  if (feedback) safe.contexts = { ...safe.contexts, feedback: { ...redacted(feedback), message: feedback.message } };
  // Else the service takes down the address that the report comes from.
  return { ...safe, sdk: { ...safe.sdk, settings: { ...safe.sdk?.settings, infer_ip: 'never' } } };
}

/** Which version a report comes from. */
export interface Release {
  release: string;
  environment: string;
}

function withRelease(type: string, payload: object, release: Release): object {
  if (type !== 'log') return { ...payload, ...release };
  const attributes = {
    'sentry.release': { value: release.release, type: 'string' },
    'sentry.environment': { value: release.environment, type: 'string' },
  };
  const { items } = payload as SerializedLogContainer;
  return { ...payload, items: items.map((line) => ({ ...line, attributes: { ...line.attributes, ...attributes } })) };
}

/** Nothing for what cannot be read, and so cannot be filtered either. */
function filterItem([headers, payload]: EnvelopeItem, release: Release, contexts?: Contexts): unknown[] {
  const { type } = headers;
  if (type === 'attachment') return [[redacted(headers), payload]];
  if (!isRecord(payload) || payload instanceof Uint8Array) return [];
  const safe = EVENT_TYPES.has(type) ? filterEvent(payload as Event, contexts) : redacted(payload);
  return [[redacted(headers), withRelease(type, safe, release)]];
}

/** Events that bring no contexts of these names get them. */
export const filterEnvelope = ([headers, items]: Envelope, release: Release, contexts?: Contexts): Envelope =>
  [redacted(headers), items.flatMap((item) => filterItem(item, release, contexts))] as Envelope;
