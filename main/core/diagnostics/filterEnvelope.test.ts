/*
 * Passes envelopes with one item each through `filterEnvelope` and checks what is left. Private
 * strings are planted in many kinds of payload and must be gone, while the release and the text
 * that a user typed must survive. `sent` wraps a payload in an envelope and returns the filtered
 * item as its pair of headers and payload. The table test searches the serialized pair, so it
 * doesn't depend on the exact replacement text; the other tests compare the structure.
 */
import type { Envelope } from '@sentry/core';
import { expect, it } from 'vitest';
import { filterEnvelope } from './filterEnvelope';

const SECRET = '/home/zoe/plans/secret.ts';
const RELEASE = { release: '1.2.3', environment: 'production' };

/** Returns a single item as it is sent. */
function sent(type: string, payload: unknown, headers = {}): Record<string, unknown> {
  const envelope = [{}, [[{ type, ...headers }, payload]]] as unknown as Envelope;
  // Index 1 is the list of items and 0 its first entry. If the item was dropped, the list is empty
  // and the result is undefined.
  return filterEnvelope(envelope, RELEASE, { memory_snapshot: { rss: 1 } })[1][0] as unknown as Record<string, unknown>;
}

const frame = { abs_path: SECRET, filename: SECRET, module: 'home:zoe:plans', vars: { token: 's3cret' }, lineno: 3 };

it.each([
  ['event', { threads: { values: [{ stacktrace: { frames: [frame] } }] }, server_name: 'zoes-laptop' }],
  ['event', { logentry: { message: 'no %s', params: [SECRET] }, request: { url: `file://${SECRET}` } }],
  ['event', { user: { id: 'u1', ip_address: '10.0.0.7' }, tags: { cwd: SECRET }, fingerprint: [SECRET] }],
  ['event', { modules: { 'home/zoe': '1' }, extra: { SECRET }, contexts: { runtime: { argv: [SECRET] } } }],
  [
    'transaction',
    {
      transaction: SECRET,
      spans: [{ description: `read ${SECRET}`, data: { 'file.path': SECRET, 'server.address': 'zoes-laptop' } }],
      contexts: { trace: { data: { url: SECRET } } },
      breadcrumbs: [{ category: 'git', message: 'zoe commits' }],
    },
  ],
  [
    'feedback',
    {
      contexts: { feedback: { url: SECRET, message: 'hi' } },
      breadcrumbs: [{ data: { arguments: [{ [SECRET]: { [SECRET]: 1 } }] } }],
    },
  ],
  ['log', { items: [{ body: `cannot read ${SECRET}`, attributes: { at: { value: SECRET, type: 'string' } } }] }],
  ['profile_chunk', { profile: { frames: [frame] }, debug_meta: { images: [{ code_file: SECRET }] } }],
  ['profile', { profile: { frames: [frame] }, transaction: { name: SECRET } }],
  ['session', { sid: 's', attrs: { ip_address: '10.0.0.7' } }],
  ['a type from a later version', { where: [[SECRET]] }],
])('sends nothing private in an item of type %s', (type, payload) => {
  // Serializing includes the keys of objects, so a path that is used as a key is found too.
  const text = JSON.stringify(sent(type, payload));
  expect(text).not.toMatch(/zoe|10\.0\.0\.7|s3cret/);
  // Proves that the item was kept and went through `withRelease`; for a log, the version is in the
  // attributes of each line.
  expect(text).toContain('1.2.3');
});

it('keeps the text of feedback, and adds the version and the contexts of the main process', () => {
  const typed = `It froze at ${SECRET}`;
  expect(sent('feedback', { contexts: { feedback: { message: typed } } })).toMatchObject([
    { type: 'feedback' },
    { ...RELEASE, contexts: { feedback: { message: typed }, memory_snapshot: { rss: 1 } } },
  ]);
  const frames = [{ filename: 'vexel://app/assets/main.js', function: 'freeze' }];
  expect(sent('event', { exception: { values: [{ stacktrace: { frames } }] } })).toMatchObject([
    {},
    { exception: { values: [{ stacktrace: { frames } }] }, sdk: { settings: { infer_ip: 'never' } } },
  ]);
});

it('sends attachments with their bare file names, and drops what it cannot read', () => {
  const bytes = new Uint8Array([1, 2]);
  // This path is outside the home folder, and must still be cut to its last part.
  expect(sent('attachment', bytes, { filename: SECRET.replace('/home', '/srv') })).toEqual([
    { type: 'attachment', filename: 'secret.ts' },
    bytes,
  ]);
  expect(sent('replay_recording', bytes)).toBeUndefined();
});
