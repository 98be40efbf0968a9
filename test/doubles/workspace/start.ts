// Runs the double of remote workspaces for a test or a measurement.
import path from 'node:path';
import { readJsonLines } from '@/test/support/jsonLines';
import { harnessExecutable } from '../harness/executable';
import type { Script } from '../harness/script';
import { replaceScript, type ServingDouble, serveDouble } from '../serve';
import type { WorkspaceScript } from './script';

export interface WorkspaceDouble extends ServingDouble {
  /** Takes effect with the next request, and `now` immediately. */
  setScript(script: WorkspaceScript): void;
  /** Sets the script of the agents in the workspaces. */
  setAgentScript(script: Script): void;
  /** The messages that these agents received. */
  received(): { pid: number; id?: unknown; method?: string; params?: Record<string, unknown>; result?: unknown }[];
  /** The home folder of a workspace's user. */
  homeOf(workspaceId: string): string;
}

/** Pass the same `dir` to the double of the web API, which issues the tokens for the workspaces. */
export async function startWorkspaces(dir: string): Promise<WorkspaceDouble> {
  const script = path.join(dir, 'workspace-script.json');
  const agentScript = path.join(dir, 'workspace-agent-script.json');
  const record = path.join(dir, 'workspace-agents.jsonl');
  replaceScript(agentScript, { delayMs: 2 });
  return {
    ...(await serveDouble('workspace', {
      PATH: process.env.PATH,
      VEXEL_WORKSPACES: path.join(dir, 'workspaces'),
      VEXEL_WORKSPACE_SCRIPT: script,
      VEXEL_CLI_PATH: await harnessExecutable(),
      VEXEL_SCRIPT: agentScript,
      VEXEL_SCRIPT_RECORD: record,
    })),
    setScript: (next) => replaceScript(script, next),
    setAgentScript: (next) => replaceScript(agentScript, { delayMs: 2, ...next }),
    received: () => readJsonLines(record),
    homeOf: (workspaceId) => path.join(dir, 'workspaces/homes', workspaceId),
  };
}
