// A file that the agent created.
import { ArrowRight } from 'lucide-react';
import { fileUriToPath } from '@/shared/utils/filePaths';
import { artifactIconFor } from '@/ui/components/workspace/artifactIcon';
import { useHasLocalFiles, useOpenFileRef } from '@/ui/components/workspace/openFile';
import { useSessionRow } from '@/ui/foundation/session/modeSession';
import { useActiveSession } from '../activeSession';

export function GeneratedArtifactRow({ id }: { id: string }) {
  const artifact = useSessionRow('artifacts', id);
  const cwd = useActiveSession((session) => session?.cwd);
  const open = useOpenFileRef(cwd);
  const hasLocalFiles = useHasLocalFiles();
  if (!artifact) return null;
  const path = hasLocalFiles ? fileUriToPath(artifact.uri) : null;
  const label = artifact.title || artifact.name;
  return (
    <button
      type="button"
      title={artifact.uri}
      disabled={path === null}
      onClick={() => path && void open({ path })}
      className="group flex max-w-full items-center gap-2 rounded-sm text-left text-sm disabled:cursor-not-allowed disabled:opacity-50"
    >
      {artifactIconFor(label)}
      <span className="truncate underline-offset-3 group-enabled:group-hover:underline">{label}</span>
      <ArrowRight
        aria-hidden
        className="size-3.5 text-muted-foreground transition-transform group-enabled:group-hover:translate-x-0.5"
      />
    </button>
  );
}
