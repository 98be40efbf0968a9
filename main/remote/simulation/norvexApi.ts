// Responds to requests to the Norvex web API with data from a control file.
import fs from 'node:fs/promises';
import { errorMessage } from '@/main/core/errors';
import { isRecord } from '@/shared/utils/unknownValues';
import type { HttpResponse, HttpTransport } from '../api/httpTransport';
import { appendToJournal } from './journal';

/**
 * Builds a transport that looks up each request in the control file's `responses` by method and
 * path, and wraps the value as a 200 response. A request without an entry gets a 500 that names
 * its key, and a broken control file makes the call throw.
 */
export const jsonResponse = (status: number, body: unknown): HttpResponse => ({
  ok: status >= 200 && status < 300,
  status,
  json: async () => body,
  text: async () => JSON.stringify(body),
});

export const makeStubNorvexApiTransport =
  (controlFile: string): HttpTransport =>
  async (url, { method }) => {
    // The query is dropped, so `/v1/me?full=1` uses the entry for `/v1/me`.
    const path = new URL(url).pathname;
    // Recorded before the control file is read, so that failing requests also appear.
    await appendToJournal(controlFile, 'requests', { method, path });
    let control: unknown;
    try {
      control = JSON.parse(await fs.readFile(controlFile, 'utf8'));
    } catch (error) {
      const reason = `is unreadable or not JSON: ${errorMessage(error)}`;
      throw new Error(`Norvex API stub: control file at ${controlFile} ${reason}`, { cause: error });
    }
    const responses = isRecord(control) && isRecord(control.responses) ? control.responses : {};
    const key = `${method} ${path}`;
    return Object.hasOwn(responses, key)
      ? jsonResponse(200, responses[key])
      : jsonResponse(500, { error: `Unexpected Norvex API stub request: ${key}` });
  };
