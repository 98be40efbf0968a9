// The API of a workspace's worker.
import { isRecord } from '@/shared/utils/unknownValues';
import { type RemoteWorkspaceWorkerApi, workerBase, WorkerApiError } from './workerApi';

const CREATE_TIMEOUT_MS = 120_000;
const READINESS_PROBE_PATH = '/api/startupcompletedz';

export interface WorkerSessionArgs {
  workspaceUri: string;
  workspaceId: string;
  /** The session's name in the workspace. */
  name: string;
  token: string;
}

export class RemoteWorkspaceWorkerClient {
  constructor(private readonly api: RemoteWorkspaceWorkerApi) {}

  async createSession({ workspaceUri, name, token }: WorkerSessionArgs): Promise<{ name: string }> {
    const body = { agentMode: 'ACP' };
    const base = workerBase(workspaceUri);
    const answer = await this.api.sendJson(base, sessionPath(name), token, body, 201, CREATE_TIMEOUT_MS);
    if (!isRecord(answer)) throw noSessionRecord();
    return { name };
  }

  /** Returns null if there is no such session. */
  async readSession({ workspaceUri, name, token }: WorkerSessionArgs): Promise<{ alive: boolean } | null> {
    const answer = await this.api.readJson(workerBase(workspaceUri), sessionPath(name), token, 200);
    if (!answer) return null;
    if (typeof answer.alive !== 'boolean') throw noSessionRecord();
    return { alive: answer.alive };
  }

  /** Returns the HTTP status of the response. 2xx means that the workspace has booted. */
  async probeWorkspaceReady(workspaceUri: string, token: string): Promise<number> {
    return this.api.probeStatus(workerBase(workspaceUri), READINESS_PROBE_PATH, token);
  }
}

const sessionPath = (name: string): string => `/api/session/${encodeURIComponent(name)}`;

const noSessionRecord = (): WorkerApiError => new WorkerApiError('generic', 'the worker body is no session record');
