// A test double of the services that receive crash reports and usage counts. See the README.
import { mkdirSync, writeFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { gunzipSync } from 'node:zlib';
import { announce, httpServer, listen, readScriptFile, record } from '../frame';
import { passGate } from '../harness/gate';
import type { IngestScript, ReceivedEnvelope, ReceivedEvent, ReceivedItem } from './script';

const dir = process.env.VEXEL_INGEST_DIR ?? '.';
mkdirSync(dir, { recursive: true });

const readScript = (): IngestScript => readScriptFile(path.join(dir, 'script.json'));

const append = (name: string, entry: ReceivedEnvelope | ReceivedEvent | { method?: string; url?: string }): void =>
  record(path.join(dir, name), entry);

/** Text stays in the record. Attachments are written to files next to it. */
function keepItem(headers: ReceivedItem['headers'], body: Buffer, folder: string): ReceivedItem {
  if (headers.type !== 'attachment') return { headers, payload: JSON.parse(body.toString()) as unknown };
  const file = path.join(folder, path.basename(headers.filename ?? 'attachment'));
  mkdirSync(path.join(dir, folder), { recursive: true });
  writeFileSync(path.join(dir, file), body);
  return { headers, file };
}

/** An envelope is a line of headers, then a line of headers and a body for each item. The length may be missing. */
function readEnvelope(body: Buffer): ReceivedEnvelope {
  let at = 0;
  const take = (length?: number): Buffer => {
    const lineEnd = body.indexOf('\n', at);
    const end = length === undefined ? (lineEnd < 0 ? body.length : lineEnd) : at + length;
    const part = body.subarray(at, end);
    at = end + 1;
    return part;
  };
  const headers = JSON.parse(take().toString()) as Record<string, unknown>;
  const folder = String(headers.event_id ?? 'attachments');
  const items: ReceivedItem[] = [];
  while (at < body.length) {
    const itemHeaders = JSON.parse(take().toString()) as ReceivedItem['headers'] & { length?: number };
    items.push(keepItem(itemHeaders, take(itemHeaders.length), folder));
  }
  return { headers, items };
}

/** Accepts one event, a list, or a batch that contains a list, as JSON or as a form field in base64. */
function readEvents(body: Buffer): ReceivedEvent[] {
  const text = body.toString();
  const field = new URLSearchParams(text).get('data');
  const json = text.startsWith('data=') && field ? Buffer.from(field, 'base64').toString() : text;
  const sent = JSON.parse(json) as ReceivedEvent | ReceivedEvent[] | { batch: ReceivedEvent[] };
  return [sent].flat().flatMap((entry) => ('batch' in entry ? (entry.batch as ReceivedEvent[]) : entry));
}

async function serve(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
  const { method, url = '' } = request;
  const raw = await buffer(request);
  append('requests.jsonl', { method, url });
  const headers = {
    'Content-Type': 'application/json',
    'Access-Control-Allow-Origin': request.headers.origin ?? '*',
    'Access-Control-Allow-Headers': request.headers['access-control-request-headers'] ?? '*',
    'Access-Control-Allow-Credentials': 'true',
  };
  if (method === 'OPTIONS') return response.writeHead(204, headers).end();
  const { delayMs, gate, hangUp, status = 200, headers: more } = readScript();
  if (gate) await passGate(gate);
  if (delayMs) await delay(delayMs);
  if (hangUp) return request.socket.destroy();
  if (status === 200 && raw.length > 0) {
    const body = raw[0] === 0x1f && raw[1] === 0x8b ? gunzipSync(raw) : raw;
    if (/\/envelope\//.test(url)) append('envelopes.jsonl', readEnvelope(body));
    else if (/\/(e|batch|i\/v0\/e)\/?(\?|$)/.test(url)) {
      for (const event of readEvents(body)) append('events.jsonl', event);
    }
  }
  return response.writeHead(status, { ...headers, ...more }).end('{}');
}

announce(await listen(httpServer(serve)));
