// Responds to requests to a workspace's worker. Its sessions are stored in a file next to the control file.
import fs from 'node:fs/promises';
import { z } from 'zod';
import { atomicWriteFile } from '@/main/core/atomicWrite';
import { isRecord } from '@/shared/utils/unknownValues';
import type { HttpTransport } from '../api/httpTransport';
import { awaitGateRelease, readControl } from './control';
import { jsonResponse } from './norvexApi';

const stateSchema = z.record(z.string(), z.object({ alive: z.boolean() }));
type WorkerState = z.infer<typeof stateSchema>;

async function readWorkerState(stateFile: string): Promise<WorkerState> {
  let state: unknown;
  try {
    state = JSON.parse(await fs.readFile(stateFile, 'utf8'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
  }
  if (!isRecord(state)) return {};
  const parsed = stateSchema.safeParse(state);
  if (!parsed.success) throw new Error('Remote worker stub state is malformed.');
  return parsed.data;
}

export function makeStubWorkerTransport(controlFile: string): HttpTransport {
  const stateFile = `${controlFile}.worker.json`;
  // Create sessions one at a time. Otherwise simultaneous writes could overwrite each other's session.
  let lastCreation: Promise<void> = Promise.resolve();
  const create = (name: string): Promise<void> => {
    const creation = lastCreation.then(async () => {
      const state = { ...(await readWorkerState(stateFile)), [name]: { alive: true } };
      await atomicWriteFile(stateFile, JSON.stringify(state, null, 2));
    });
    lastCreation = creation.catch(() => {});
    return creation;
  };

  return async (url, { method }) => {
    // The error that the HTTP client throws if there is no response.
    if (!(await readControl(controlFile)).reachable) throw new TypeError('fetch failed');
    await awaitGateRelease(controlFile, 'preparing');

    const { pathname } = new URL(url);
    if (pathname === '/api/startupcompletedz') return jsonResponse(200, {});
    const encodedName = /^\/api\/session\/([^/]+)$/.exec(pathname)?.[1];
    const name = encodedName && decodeURIComponent(encodedName);
    if (name && method === 'POST') {
      await create(name);
      return jsonResponse(201, {});
    }
    if (name && method === 'GET') {
      const session = (await readWorkerState(stateFile))[name];
      return session ? jsonResponse(200, session) : jsonResponse(404, { error: 'session not found' });
    }
    return jsonResponse(500, { error: `Unexpected worker request: ${method} ${url}` });
  };
}
