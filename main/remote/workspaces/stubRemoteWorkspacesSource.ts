// Reads the list of remote workspaces from a control file. Only used by tests of unpackaged builds.
import fs from 'node:fs/promises';
import { z } from 'zod';
import { errorMessage } from '@/main/core/errors';
import { REMOTE_WORKSPACE_STATUSES, type RemoteWorkspaceSummary } from '@/shared/types/remoteWorkspaces';

const text = z.string().min(1);
const controlSchema = z.object({ workspaces: z.array(z.unknown()) });
const rowSchema = z.object({ id: text, name: text, status: z.enum(REMOTE_WORKSPACE_STATUSES) });

export class StubRemoteWorkspacesSource {
  constructor(private readonly controlFile: string) {}

  async listRemoteWorkspaces(): Promise<RemoteWorkspaceSummary[]> {
    const control = controlSchema.safeParse(await this.readControl());
    if (!control.success) throw this.fault('must be an object with a workspaces array');
    return control.data.workspaces.map((row, index) => {
      const parsed = rowSchema.safeParse(row);
      if (parsed.success) return parsed.data;
      const wanted = 'must carry a non-empty id and name and a known status';
      throw new Error(`Remote-workspaces stub: control file row ${index} ${wanted}; got ${JSON.stringify(row)}.`);
    });
  }

  private async readControl(): Promise<unknown> {
    try {
      return JSON.parse(await fs.readFile(this.controlFile, 'utf8'));
    } catch (error) {
      throw this.fault(`is unreadable or not JSON: ${errorMessage(error)}`, '');
    }
  }

  private fault(what: string, end = '.'): Error {
    return new Error(`Remote-workspaces stub: control file at ${this.controlFile} ${what}${end}`);
  }
}
