// The only access to the agent's MCP configuration. Nothing is cached, and writing never restarts the agent.
import path from 'node:path';
import { errorMessage } from '@/main/core/errors';
import { KeyedWriteQueue } from '@/main/core/keyedWriteQueue';
import type {
  HarnessMcpApplyInput,
  HarnessMcpApplyResult,
  HarnessMcpConfigView,
  LegacyMcpConnectorPreview,
} from '@/shared/mcp/config';
import { listInstalledSkillDirs } from '../skills/skillDirs';
import { parseExact } from '../exactJson';
import {
  AtomicWriteConflictError,
  type ConfigRead,
  type McpDocument,
  readConfig,
  serversOf,
  writeAtomic,
} from './configFile';
import { detectLegacyMcpConnectors } from './legacyConnectors';
import { applyOperations } from './operations';
import { validateChange } from './validateChange';

export interface HarnessMcpConfigOptions {
  filePath: string;
  /** The legacy connectors file. */
  connectorsFilePath?: string;
  /** Shows a path in the system's file manager. */
  revealPath(file: string): Promise<void>;
}

const refused = (error: string): HarnessMcpApplyResult => ({ status: 'error', error });

export class HarnessMcpConfigService {
  private readonly writes = new KeyedWriteQueue();
  /** The revision that the running agent has read. Undefined if none is running. */
  private loadedRevision?: Promise<string | null | undefined>;

  constructor(private readonly options: HarnessMcpConfigOptions) {}

  async getConfig(): Promise<HarnessMcpConfigView> {
    const { view } = await readConfig(this.options.filePath);
    const loadedRevision = await this.loadedRevision;
    return loadedRevision === undefined ? view : { ...view, isLoaded: view.revision === loadedRevision };
  }

  /** Call this whenever the agent has started or ended, because it reads the file only when it starts. */
  followAgent(isRunning: boolean): void {
    const read = () => readConfig(this.options.filePath).then(({ view }) => view.revision);
    // If the file can't be read, the settings say so.
    this.loadedRevision = isRunning ? read().catch(() => undefined) : undefined;
  }

  async listInstalledSkillNames(): Promise<string[]> {
    const dirs = await listInstalledSkillDirs(path.join(path.dirname(this.options.filePath), 'skills'));
    return dirs.map((dir) => path.posix.basename(dir));
  }

  /** Returns the entry including its secrets, which must not leave the main process. */
  async getRawServer(serverId: string): Promise<unknown> {
    const { parsed } = await readConfig(this.options.filePath);
    return parsed && serversOf(parsed).get(serverId);
  }

  /** Writes either all changes or none. Rejects only if the file can't be read afterwards. */
  async applyChanges(input: HarnessMcpApplyInput): Promise<HarnessMcpApplyResult> {
    for (const change of input.changes) {
      const problem = validateChange(change);
      if (problem) return refused(problem);
    }
    return this.writes.enqueue(this.options.filePath, () => this.applyInQueue(input));
  }

  private async applyInQueue({ baseRevision, changes }: HarnessMcpApplyInput): Promise<HarnessMcpApplyResult> {
    const { filePath } = this.options;
    let current: ConfigRead;
    try {
      current = await readConfig(filePath);
    } catch (error) {
      return refused(`failed to read config: ${errorMessage(error)}`);
    }
    if (current.view.error) return refused(current.view.error);
    if (current.view.revision !== baseRevision) return { status: 'conflict', view: current.view };

    const outcome = applyOperations(parseExact(current.text ?? '{}') as McpDocument, changes);
    if ('error' in outcome) return refused(outcome.error);
    try {
      await writeAtomic(filePath, outcome.document, baseRevision);
    } catch (error) {
      if (error instanceof AtomicWriteConflictError) return { status: 'conflict', view: await this.getConfig() };
      return refused(`failed to write config: ${errorMessage(error)}`);
    }
    // Doesn't say that the agent has to read it, because the caller restarts the agent.
    const { view } = await readConfig(filePath);
    return view.error ? refused(view.error) : { status: 'applied', view };
  }

  revealConfigFile(): Promise<void> {
    return this.options.revealPath(this.options.filePath);
  }

  /** Never rejects. If the legacy file can't be read, there is nothing to import. */
  async detectLegacyMcpConnectors(): Promise<LegacyMcpConnectorPreview[]> {
    const { connectorsFilePath } = this.options;
    return connectorsFilePath ? detectLegacyMcpConnectors(connectorsFilePath).catch(() => []) : [];
  }
}

/** Doesn't access the disk. */
export const createHarnessMcpConfigService = (options: HarnessMcpConfigOptions): HarnessMcpConfigService =>
  new HarnessMcpConfigService(options);
