// The pane beside a design conversation, which runs or shows what the agent has made.
import { lazy, Suspense, useEffect, useMemo, useState } from 'react';
import type { ArtifactPreview } from '@/shared/types/artifacts';
import { ipc } from '@/ui/foundation/ipc';
import { cn } from '@/ui/foundation/kit/cn';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { filterSessionArtifacts } from '@/ui/foundation/stores/artifactPaths';
import { useDesignArtifactStore } from '@/ui/foundation/stores/designArtifactStore';
import { resolveMarkdownLink } from '@/ui/previews/markdown/fileLinks';
import { useFullscreen } from '../shell/useFullscreen';
import { ArtifactBar, chooseArtifact } from './ArtifactBar';
import { inlineArtifactAssets } from './artifactDocument';
import { DocumentFrame, type FramedDocument } from './DocumentFrame';

const MarkdownFilePreview = lazy(async () => ({
  default: (await import('@/ui/previews/markdown/MarkdownFilePreview')).MarkdownFilePreview,
}));

export function ArtifactFrame() {
  const artifacts = useDesignArtifactStore((state) => state.artifacts);
  const sessionPaths = useDesignArtifactStore((state) => state.sessionPaths);
  const accessedPaths = useDesignArtifactStore((state) => state.accessedPaths);
  const visible = useMemo(
    () => filterSessionArtifacts(artifacts, sessionPaths, accessedPaths),
    [artifacts, sessionPaths, accessedPaths],
  );
  const fullscreen = useFullscreen();
  const [refreshes, setRefreshes] = useState(0);
  if (visible.length === 0) return <NoArtifact />;
  return (
    <section
      aria-label="Artifact"
      data-covers-window={fullscreen.isFullscreen || undefined}
      className={cn(
        'flex flex-col bg-background',
        fullscreen.isFullscreen ? 'app-no-drag visible fixed inset-0 z-40' : 'h-full',
      )}
    >
      <ArtifactBar visible={visible} fullscreen={fullscreen} onRefreshed={() => setRefreshes((count) => count + 1)} />
      <OldVersionNotice />
      <div className="min-h-0 flex-1">
        <ArtifactBody refreshes={refreshes} />
      </div>
    </section>
  );
}

/** Appears after a delay, because most sessions have artifacts that are still loading. */
const NoArtifact = () => (
  <PaneNotice isDelayed className="gap-1.5">
    <p>No artifact yet. Ask the design agent to build one.</p>
    <p className="text-xs">Artifacts are saved locally for this session and are not part of your git project.</p>
  </PaneNotice>
);

/** Shown if the artifact can't be read any more, and the last readable version is still on screen. */
function OldVersionNotice() {
  const failure = useDesignArtifactStore((state) => (state.preview?.content ? state.failure : null));
  return (
    failure && (
      <p
        role="alert"
        className="shrink-0 border-b bg-destructive/10 px-4 py-1.5 wrap-anywhere text-destructive select-text"
      >
        This is an earlier version. {failure}
      </p>
    )
  );
}

/** Returns the session's folder. The artifact may be in a subfolder, which is then part of `name`. */
const folderOf = (path: string, name: string): string => path.slice(0, -name.length - 1);

function ArtifactBody({ refreshes }: { refreshes: number }) {
  const preview = useDesignArtifactStore((state) => state.preview);
  const name = useDesignArtifactStore(({ artifacts }) => artifacts.find(({ path }) => path === preview?.path)?.name);
  const failure = useDesignArtifactStore((state) => state.failure);
  if (!preview?.content || !name) {
    return (
      <PaneNotice className="gap-1.5">
        {failure ? (
          <>
            <p>This artifact can't be shown.</p>
            <p className="max-w-md text-xs select-text">{failure}</p>
          </>
        ) : (
          <p>{preview ? 'This artifact is still empty.' : 'Select an artifact to preview.'}</p>
        )}
      </PaneNotice>
    );
  }
  const { path, content, kind } = preview;
  if (kind === 'html') return <HtmlArtifact preview={preview} name={name} refreshes={refreshes} />;
  return (
    <Suspense>
      <MarkdownFilePreview cwd={folderOf(path, name)} filePath={name} content={content} inactive={false} wrap />
    </Suspense>
  );
}

interface HtmlArtifactProps {
  /** A new object after each change in the session's folder. */
  preview: ArtifactPreview;
  name: string;
  refreshes: number;
}

let documents = 0;

/** Restarts the document when its text or its images change, and on each refresh. */
function HtmlArtifact({ preview, name, refreshes }: HtmlArtifactProps) {
  const { path } = preview;
  const [document, setDocument] = useState<FramedDocument & { refreshes: number }>();
  useEffect(() => {
    let isLatest = true;
    const { content } = preview;
    const show = (text: string) =>
      isLatest &&
      setDocument((last) =>
        last?.path === path && last.text === text && last.refreshes === refreshes
          ? last
          : { id: ++documents, path, text, refreshes },
      );
    // Stop reading images for an outdated version, because they would delay those of the next one.
    const read = (file: string) => (isLatest ? ipc.readArtifactBinary(file) : Promise.reject(new Error('Too late')));
    void inlineArtifactAssets(content, { path, name }, read).then(show, () => show(content));
    return () => {
      isLatest = false;
    };
  }, [preview, path, name, refreshes]);
  function followLink(address: string) {
    // Require a recent click, because the document's scripts can request an address at any time. A click in the frame
    // also counts as a click in the window.
    if (!navigator.userActivation.isActive) return;
    const target = resolveMarkdownLink(address, name, folderOf(path, name));
    const linked = useDesignArtifactStore.getState().artifacts.find((artifact) => artifact.name === target);
    if (linked) chooseArtifact(linked.path);
  }
  // Keep the previous document until the next one is ready.
  return document && <DocumentFrame document={document} onLink={followLink} />;
}
