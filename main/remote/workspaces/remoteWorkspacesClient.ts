// The Norvex web API for remote workspaces: lists them, reads their address, resumes them and requests access tokens.
// Every failure is a `NorvexApiError`.
import { z } from 'zod';
import { createLogger } from '@/main/core/logging';
import {
  REMOTE_WORKSPACE_STATUSES,
  type RemoteWorkspaceStatus,
  type RemoteWorkspaceSummary,
} from '@/shared/types/remoteWorkspaces';
import { isRecord } from '@/shared/utils/unknownValues';
import type { NorvexApiClient } from '../api/norvexApiClient';
import { isNorvexApiError, NorvexApiError } from '../api/norvexApiError';

const log = createLogger('remoteWorkspaces');

const PAGE_SIZE = 100;
const MAX_PAGES = 50;
const NOT_SUSPENDED_MARKER = /not.?suspended/i;

export interface RemoteWorkspaceRecord {
  id: string;
  name: string;
  /** Address of the workspace's worker. */
  uri: string;
  /** Unknown if the API doesn't report a status that we know. */
  status?: RemoteWorkspaceStatus;
}

/** Expires after a short time, so request a new one before each use and don't store it. */
export interface WorkspaceToken {
  token: string;
  /** Only used in log messages. */
  expiresAt?: string;
}

const text = z.string().min(1);
const optionalText = text.optional().catch(undefined);
const pageSchema = z.object({ items: z.array(z.unknown()), nextPageCursor: optionalText });
const rowSchema = z.object({
  id: text,
  description: optionalText,
  status: z.enum(REMOTE_WORKSPACE_STATUSES).optional().catch(undefined),
});
const recordSchema = rowSchema.extend({ uri: text });
const tokenSchema = z.object({ token: text, expireTime: optionalText });

export class RemoteWorkspacesClient {
  constructor(private readonly norvexApi: Pick<NorvexApiClient, 'readJson' | 'sendJson'>) {}

  /** The workspaces that the user created, in the API's order. */
  async listRemoteWorkspaces(organizationId: string, creatorId: string): Promise<RemoteWorkspaceSummary[]> {
    const rows = (await this.readAllPages(organizationId, creatorId)).map((row) =>
      expectShape(rowSchema, row, 'a remote workspace row is missing its id'),
    );
    const summaries = rows.flatMap(({ id, description, status }) =>
      status ? [{ id, name: description ?? id, status }] : [],
    );
    const dropped = rows.length - summaries.length;
    if (dropped > 0) log.info(`dropped ${dropped} remote workspace row(s) with unmapped status`);
    return summaries;
  }

  /** Doesn't resume the workspace. */
  async getRemoteWorkspace(organizationId: string, workspaceId: string): Promise<RemoteWorkspaceRecord> {
    const answer = await this.norvexApi.readJson(workspacePath(organizationId, workspaceId));
    const { id, description, uri, status } = expectShape(
      recordSchema,
      answer,
      'the remote workspace row is missing its id or uri',
    );
    return { id, name: description ?? id, uri, status };
  }

  /** Also succeeds if the workspace is already running. */
  async resumeWorkspace(organizationId: string, workspaceId: string): Promise<void> {
    try {
      await this.norvexApi.sendJson(`${workspacePath(organizationId, workspaceId)}:resume`, 'POST');
    } catch (error) {
      if (!isNorvexApiError(error)) throw error;
      if (error.kind === 'invalid-response' && error.cause instanceof SyntaxError) {
        log.info(`resume of workspace ${workspaceId} returned an unparseable success body`);
      } else if (error.kind === 'http' && error.status === 400) {
        if (!isNotSuspendedRefusal(error.details)) {
          log.warn(`resume of workspace ${workspaceId} refused with an unrecognized 400`, error.details);
          throw error;
        }
        log.info(`workspace ${workspaceId} is already running, resume unneeded`);
      } else {
        throw error;
      }
    }
  }

  async exchangeWorkspaceToken(workspaceId: string): Promise<WorkspaceToken> {
    const answer = await this.norvexApi.sendJson('/vandrel/v1beta/workspace-tokens:exchange', 'POST', { workspaceId });
    const { token, expireTime } = expectShape(tokenSchema, answer, 'the workspace token exchange carries no token');
    return { token, ...(expireTime && { expiresAt: expireTime }) };
  }

  private async readAllPages(organizationId: string, creatorId: string): Promise<unknown[]> {
    const rows: unknown[] = [];
    let cursor: string | undefined;
    for (let page = 1; page <= MAX_PAGES; page++) {
      const query = new URLSearchParams({ 'page.limit': String(PAGE_SIZE), creatorId });
      if (cursor) query.set('page.cursor', cursor);
      const answer = await this.norvexApi.readJson(`${workspacesPath(organizationId)}?${query}`);
      const { items, nextPageCursor } = expectShape(pageSchema, answer, 'the remote workspace list is malformed');
      rows.push(...items);
      if (!nextPageCursor) return rows;
      cursor = nextPageCursor;
    }
    const message = `Norvex remote workspace pagination did not terminate after ${MAX_PAGES} pages.`;
    throw new NorvexApiError('invalid-response', message);
  }
}

const workspacesPath = (organizationId: string): string =>
  `/vandrel/v1beta/organizations/${encodeURIComponent(organizationId)}/workspaces`;

const workspacePath = (organizationId: string, workspaceId: string): string =>
  `${workspacesPath(organizationId)}/${encodeURIComponent(workspaceId)}`;

function expectShape<T>(schema: z.ZodType<T>, answer: unknown, fault: string): T {
  const parsed = schema.safeParse(answer);
  if (parsed.success) return parsed.data;
  throw new NorvexApiError('invalid-response', `Norvex returned an unexpected response: ${fault}.`);
}

/** The API refuses to resume a running workspace. It has no error code for this case, only a message or reason. */
function isNotSuspendedRefusal(refusal: unknown): boolean {
  if (!isRecord(refusal)) return false;
  const reasons = Array.isArray(refusal.details) ? refusal.details.map((entry) => isRecord(entry) && entry.reason) : [];
  return [refusal.message, ...reasons].some((text) => typeof text === 'string' && NOT_SUSPENDED_MARKER.test(text));
}
