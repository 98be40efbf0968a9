// What the agent is told of the mode in which a session runs.
import { makePrivateDir } from '@/main/core/privateFiles';
import { sessionArtifactDir } from '@/shared/constants/paths';
import { getSystemPrompt } from '@/shared/prompts/scopePrompts';
import type { Session } from '@/shared/types/session';

/** The folder that it names to a design session is there from then on. */
export async function provideSystemPrompt(
  artifactsDir: string,
  { id, projectId = '', scope }: Pick<Session, 'id' | 'projectId' | 'scope'>,
): Promise<string> {
  const dir = sessionArtifactDir(artifactsDir, projectId, id);
  // Where it cannot be made, the agent can still talk, and says what hinders it when it writes.
  if (scope === 'design') await makePrivateDir(dir).catch(() => {});
  return getSystemPrompt(scope, dir);
}
