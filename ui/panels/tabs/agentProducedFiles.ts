// The files that the agent has created in a session, for the menu that opens them again.
import type { GeneratedArtifact } from '@/shared/acp/content';
import { fileUriToPath } from '@/shared/utils/filePaths';
import type { SessionViewState } from '@/ui/foundation/session/types';

const RECENT_FILES_LIMIT = 5;

export interface ProducedFile {
  id: string;
  label: string;
  path: string;
}

const toFile = (id: string, { uri, name, title }: GeneratedArtifact): ProducedFile | undefined => {
  const path = fileUriToPath(uri);
  return path === null ? undefined : { id, label: title || name, path };
};

/** Returns the newest files first. */
export function agentProducedFiles(
  { timeline, artifacts }: Pick<SessionViewState, 'timeline' | 'artifacts'>,
  limit = RECENT_FILES_LIMIT,
): ProducedFile[] {
  const files = new Map<string, ProducedFile>();
  for (let index = timeline.length - 1; index >= 0 && files.size < limit; index--) {
    const { kind, id } = timeline[index]!;
    const artifact = kind === 'artifact' ? artifacts.get(id) : undefined;
    const file = artifact && toFile(id, artifact);
    if (file && !files.has(id)) files.set(id, file);
  }
  return [...files.values()];
}
