// Everything that leaves for the crash-report service passes here, the reports of both halves alike: errors, what users
// write, logs, traces and profiles. The client's own hook would see errors alone.
import type { Contexts, Envelope, EnvelopeItem, Event } from '@sentry/core';
import { beforeSend } from '@/shared/utils/crashEvents';
import { redactFramePath, redactPaths } from '@/shared/utils/redactPaths';
import { isRecord } from '@/shared/utils/unknownValues';

const FILE_KEYS = new Set(['abs_path', 'filename', 'code_file']);
/** The machine's and the network's names, and what a program's variables held. A module is named after its path. */
const PRIVATE_KEYS = new Set(['server_name', 'server.address', 'ip_address', 'module', 'modules', 'vars']);
const EVENT_TYPES = new Set<string>(['event', 'transaction', 'feedback']);

/** Goes through everything, so that no kind of item, and no member that a later version adds, slips by. */
function redactEverything(value: Record<string, unknown> | unknown[]): void {
  for (const [key, member] of Object.entries(value)) {
    const members = value as Record<string, unknown>;
    if (PRIVATE_KEYS.has(key)) delete members[key];
    else if (typeof member === 'string')
      members[key] = FILE_KEYS.has(key) ? redactFramePath(member) : redactPaths(member);
    else if (typeof member === 'object' && member !== null) redactEverything(member as Record<string, unknown>);
  }
}

function filterEvent(event: Event & Record<string, unknown>, contexts?: Contexts): void {
  event.contexts = { ...contexts, ...event.contexts };
  // What somebody wrote to the makers goes as it was typed.
  const feedback = event.contexts.feedback;
  const message = feedback?.message;
  beforeSend(event);
  if (feedback) event.contexts = { ...event.contexts, feedback };
  redactEverything(event);
  if (feedback) feedback.message = message;
  // Else the service takes down the address that the report comes from.
  event.sdk = { ...event.sdk, settings: { ...event.sdk?.settings, infer_ip: 'never' } };
}

/** Which version a report comes from. */
export interface Release {
  release: string;
  environment: string;
}

function nameRelease(type: string, payload: Record<string, unknown>, { release, environment }: Release): void {
  if (type !== 'log') return void Object.assign(payload, { release, environment });
  const attributes = {
    'sentry.release': { value: release, type: 'string' },
    'sentry.environment': { value: environment, type: 'string' },
  };
  const lines = Array.isArray(payload.items) ? payload.items.filter(isRecord) : [];
  for (const line of lines) line.attributes = { ...(isRecord(line.attributes) && line.attributes), ...attributes };
}

/** Null for what cannot be read, and so cannot be filtered either. */
function filterItem([headers, payload]: EnvelopeItem, release: Release, contexts?: Contexts): EnvelopeItem | null {
  redactEverything(headers);
  if (headers.type === 'attachment') return [headers, payload] as EnvelopeItem;
  if (!isRecord(payload) || payload instanceof Uint8Array) return null;
  if (EVENT_TYPES.has(headers.type)) {
    filterEvent(payload, contexts);
  } else redactEverything(payload);
  nameRelease(headers.type, payload, release);
  return [headers, payload] as EnvelopeItem;
}

/** Changes the items in place. Events that bring no contexts of these names get them. */
export function filterEnvelope([headers, items]: Envelope, release: Release, contexts?: Contexts): Envelope {
  redactEverything(headers);
  const kept = items.map((item) => filterItem(item, release, contexts)).filter((item) => item !== null);
  return [headers, kept] as Envelope;
}
