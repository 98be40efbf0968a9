// Lets the user trust a project's folder, and releases a session from the agent so that it can continue in a terminal.
import { z } from 'zod';
import { requireResponsive } from '@/main/core/responsiveFolder';
import type { PathTrustInfo } from '@/shared/acp/results';
import { projectFolder } from './projectFolder';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const sessionTargetSchema = z.object({ sessionId: z.string().min(1) });
const projectSchema = z.strictObject({
  projectId: z.string().min(1, { message: 'projectId must be a non-empty string' }),
});

export function agentHandlers(services: IpcServices): Handlers {
  const { acpHandler, messageSender, sessionStore, sessionStatusPolicy } = services;
  return {
    // The page calls these two in this order before a session continues in a terminal.
    cancelAcpSession: on(sessionTargetSchema, async ({ sessionId }) => {
      await messageSender.saveStreamContexts();
      // Also stops a send that is still starting, and returns the steers that the running turn has not picked up.
      if (messageSender.isBusy(sessionId)) await messageSender.abortSession(sessionId);
      // Cancelling the turn doesn't stop a compaction. It would continue to write to the log, while the agent in the
      // terminal uses the same log.
      if (sessionStatusPolicy.compactions.has(sessionId)) await acpHandler.abortCompaction(sessionId).catch(() => {});
      await acpHandler.cancelSession(sessionId);
    }),
    invalidateAcpSession: on(sessionTargetSchema, async ({ sessionId }) => {
      const session = await sessionStore.get(sessionId);
      await acpHandler.closeSession(sessionId, session?.acpSessionId);
    }),
    checkProjectTrust: on(projectSchema, async ({ projectId }) =>
      combinedTrust(services, projectId, (folder) => acpHandler.getPathTrust(folder)),
    ),
    trustProject: on(projectSchema, async ({ projectId }) =>
      combinedTrust(services, projectId, (folder) => acpHandler.setPathTrust(folder, 'trust')),
    ),
  };
}

/**
 * Returns the folders to trust: the project's folder and, for a repository, the folder that contains its worktrees,
 * because sessions work there too.
 */
async function trustPaths(
  { gitService, projectStore, worktreeService }: IpcServices,
  projectId: string,
): Promise<string[]> {
  const folder = await projectFolder(projectStore, projectId);
  if (!folder) throw new Error(`Project not found or has no folderPath: ${projectId}`);
  // The agent reads this folder. If the folder doesn't respond, every chat would hang together with the agent.
  await requireResponsive(folder);
  return (await gitService.isRepo(folder)) ? [folder, worktreeService.worktreeAnchorFor(folder)] : [folder];
}

async function combinedTrust(
  services: IpcServices,
  projectId: string,
  ask: (folder: string) => Promise<PathTrustInfo>,
): Promise<PathTrustInfo> {
  const states: PathTrustInfo[] = [];
  for (const folder of await trustPaths(services, projectId)) states.push(await ask(folder));
  return {
    trusted: states.every(({ trusted }) => trusted),
    blocked: [...new Set(states.flatMap(({ blocked }) => blocked))],
    decisionSource: states.find(({ decisionSource }) => decisionSource !== null)?.decisionSource ?? null,
  };
}
