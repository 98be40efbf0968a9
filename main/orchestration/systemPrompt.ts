// Provides the instructions that the agent receives for the mode in which a session runs.
import { makePrivateDir } from '@/main/core/privateFiles';
import { sessionArtifactDir } from '@/shared/constants/paths';
import { getSystemPrompt } from '@/shared/prompts/scopePrompts';
import type { Session } from '@/shared/types/session';

/** Also creates the folder that the instructions for a design session mention. */
export async function provideSystemPrompt(
  artifactsDir: string,
  { id, projectId = '', scope }: Pick<Session, 'id' | 'projectId' | 'scope'>,
): Promise<string> {
  const dir = sessionArtifactDir(artifactsDir, projectId, id);
  // If the folder can't be created, the agent can still answer, and reports the problem when it writes.
  if (scope === 'design') await makePrivateDir(dir).catch(() => {});
  return getSystemPrompt(scope, dir);
}
