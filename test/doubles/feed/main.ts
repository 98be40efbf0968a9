// A test double of the feed from which packaged builds get their updates. See the README.
import { readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { announce, httpServer, listen, record } from '../frame';
import { passGate } from '../harness/gate';
import { type FileScript, readScript } from './script';

const [, , folder = '.', port = '0'] = process.argv;
/** How many parts of a slow response are sent per second. */
const PARTS_PER_SECOND = 20;

/** How many requests each setting has been used for. */
const uses = new Map<string, number>();

/**
 * The count is kept per file name and setting together, so a rewritten setting starts from zero,
 * and files that share "*" are counted separately. With `times: 2`, the third request for a name
 * gets `{}`, which means the plain file.
 */
function scriptFor(name: string): FileScript {
  const files = readScript();
  const script = files[name] ?? files['*'] ?? {};
  const key = name + JSON.stringify(script);
  const used = (uses.get(key) ?? 0) + 1;
  uses.set(key, used);
  return used > (script.times ?? Infinity) ? {} : script;
}

async function send(content: Buffer, script: FileScript, response: ServerResponse): Promise<void> {
  const { stopAfter = Infinity, bytesPerSecond = Infinity, gate } = script;
  // With 1000 bytes per second, a part has 50 bytes and goes out every 50 ms. Without a limit, the
  // step is infinite.
  const step = bytesPerSecond / PARTS_PER_SECOND;
  let sent = 0;
  while (sent < content.length && !response.destroyed) {
    if (sent === stopAfter) {
      if (!gate) return void response.destroy();
      await passGate(gate);
    }
    // A part must end exactly at `stopAfter`, or the equality check above would miss it. With
    // steps of 50 and `stopAfter` 120, parts end at 50, 100 and 120. Once the gate is passed, the
    // limit no longer applies.
    const end = Math.min(content.length, sent + step, sent < stopAfter ? stopAfter : Infinity);
    await new Promise((settle) => response.write(content.subarray(sent, end), settle));
    if (step < Infinity) await delay(1000 / PARTS_PER_SECOND);
    sent = end;
  }
  response.end();
}

async function serve({ method = '', url = '' }: IncomingMessage, response: ServerResponse): Promise<unknown> {
  const name = path.basename(new URL(url, 'http://127.0.0.1').pathname);
  record(process.env.VEXEL_FEED_RECORD, `${method} ${name}`);
  const script = scriptFor(name);
  // The connection stays open without a response, so the client has to give up by itself.
  if (script.silent) return;
  if (script.status) return response.writeHead(script.status).end();
  const content = await readFile(path.join(folder, name)).catch(() => undefined);
  if (!content) return response.writeHead(404).end();
  response.writeHead(200, { 'Content-Length': content.length });
  return method === 'HEAD' ? response.end() : send(content, script, response);
}

announce(await listen(httpServer(serve), Number(port)));
