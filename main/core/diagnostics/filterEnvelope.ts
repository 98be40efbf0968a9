// Removes private data from everything that is sent to the crash-report service, by the main process and by the page:
// errors, feedback, logs, traces and profiles. The client's own hook would only see errors.
import type { Contexts, Envelope, EnvelopeItem, Event, SerializedLogContainer } from '@sentry/core';
import { beforeSend } from '@/shared/utils/crashEvents';
import { redactFramePath, redactText } from '@/shared/utils/redactPaths';
import { isRecord } from '@/shared/utils/unknownValues';

const FILE_KEYS = new Set(['abs_path', 'filename', 'code_file']);
/**
 * These fields are removed. They contain names of the machine and the network, paths of modules, or the values of
 * variables.
 */
const PRIVATE_KEYS = new Set(['server_name', 'server.address', 'ip_address', 'module', 'modules', 'vars']);
const EVENT_TYPES = new Set<string>(['event', 'transaction', 'feedback']);

/**
 * Removes private data from a value and everything in it, whatever its type. This also covers new types of items, and
 * fields that a later version of the client adds. Keys are filtered too, because a record may use file names as keys.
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
  // Feedback is sent exactly as the user typed it.
  if (feedback) safe.contexts = { ...safe.contexts, feedback: { ...redacted(feedback), message: feedback.message } };
  // Without this setting, the service would record the IP address that the report comes from.
  return { ...safe, sdk: { ...safe.sdk, settings: { ...safe.sdk?.settings, infer_ip: 'never' } } };
}

/** The version that a report comes from. */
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

/** Drops items that can't be read, because they can't be filtered either. */
function filterItem([headers, payload]: EnvelopeItem, release: Release, contexts?: Contexts): unknown[] {
  const { type } = headers;
  if (type === 'attachment') return [[redacted(headers), payload]];
  if (!isRecord(payload) || payload instanceof Uint8Array) return [];
  const safe = EVENT_TYPES.has(type) ? filterEvent(payload as Event, contexts) : redacted(payload);
  return [[redacted(headers), withRelease(type, safe, release)]];
}

/** `contexts` are added to events that have no context with the same name. */
export const filterEnvelope = ([headers, items]: Envelope, release: Release, contexts?: Contexts): Envelope =>
  [redacted(headers), items.flatMap((item) => filterItem(item, release, contexts))] as Envelope;
