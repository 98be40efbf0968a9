// The common parts of the doubles that serve HTTP. Each runs as a separate program, which `serve.ts` starts.
import { once } from 'node:events';
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export const httpServer = (serve: (request: IncomingMessage, response: ServerResponse) => Promise<unknown>): Server =>
  createServer((request, response) => {
    serve(request, response).catch((error: unknown) => {
      console.error(error);
      if (response.headersSent) response.destroy();
      else response.writeHead(400).end();
    });
  });

/** Listens on 127.0.0.1 and returns the server's origin. */
export async function listen(server: Server, port = 0): Promise<string> {
  await once(server.listen(port, '127.0.0.1'), 'listening');
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** Prints the origin for the process that started this program. The program exits when that process ends. */
export function announce(origin: string): void {
  console.log(origin);
  process.stdin.resume().on('end', () => process.exit());
}

/** Read each time, so that a test can control the running double by rewriting the file. */
export const readScriptFile = (file: string | undefined): object =>
  file && existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as object) : {};

/** Writes one line for each entry. */
export function record(file: string | undefined, entry: unknown): void {
  if (file) appendFileSync(file, `${JSON.stringify(entry)}\n`);
}
