// The bar above an artifact: a menu to choose another one, and buttons for it. In full screen, the bar appears when the
// pointer is at the top.
import { Maximize2, Minimize2, RotateCw, SquareArrowOutUpRight } from 'lucide-react';
import type { ArtifactSummary } from '@/shared/types/artifacts';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { Badge } from '@/ui/foundation/kit/Badge';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { SelectMenu } from '@/ui/foundation/kit/SelectMenu';
import { openWithSystem } from '@/ui/foundation/kit/shellActions';
import { useDesignArtifactStore } from '@/ui/foundation/stores/designArtifactStore';
import { showToast } from '@/ui/foundation/toast';
import type { useFullscreen } from '../shell/useFullscreen';

const artifactKindLabel = ({ kind }: ArtifactSummary): string => (kind === 'html' ? 'HTML' : 'Markdown');

/** Selects an artifact for the user, and shows an error if it can't be read. */
export const chooseArtifact = (path: string): void =>
  void useDesignArtifactStore
    .getState()
    .selectArtifact(path)
    .catch((error: unknown) => showToast('error', errorMessage(error)));

/** In a narrow pane, the buttons only show their icons, to leave room for the artifact's name. */
const BUTTON = 'px-1.5 @md:px-2.5';
const LABEL = 'sr-only @md:not-sr-only';

interface ArtifactBarProps {
  visible: readonly ArtifactSummary[];
  fullscreen: ReturnType<typeof useFullscreen>;
  onRefreshed(): void;
}

export function ArtifactBar({ visible, fullscreen: { isFullscreen, toggle }, onRefreshed }: ArtifactBarProps) {
  const selectedPath = useDesignArtifactStore((state) => state.selectedPath);
  const selectArtifact = useDesignArtifactStore((state) => state.selectArtifact);
  const selected = visible.find(({ path }) => path === selectedPath);
  return (
    <div className={cn('h-11 shrink-0', isFullscreen && 'group/bar absolute inset-x-0 top-0 z-1')}>
      <header
        className={cn(
          '@container h-full border-b bg-background',
          isFullscreen && [
            '-translate-y-full transition-transform duration-200 ease-out group-hover/bar:translate-y-0',
            'group-has-focus-visible/bar:translate-y-0 group-has-data-[state=open]/bar:translate-y-0',
          ],
        )}
      >
        <div className="flex h-full items-center gap-1 pr-1.5 pl-2 text-muted-foreground @md:pl-4">
          <span className="mr-1.5 hidden @md:inline">Artifact</span>
          <div className="max-w-72 min-w-0 flex-1">
            <SelectMenu
              ariaLabel="Artifact"
              value={selectedPath}
              onChange={chooseArtifact}
              options={visible.map((artifact) => ({
                id: artifact.path,
                label: `${artifact.name} (${artifactKindLabel(artifact)})`,
              }))}
            />
          </div>
          {selected && (
            <Badge variant="secondary" className="ml-1 hidden @md:inline-flex">
              {artifactKindLabel(selected)}
            </Badge>
          )}
          <span className="ml-auto" />
          <Button
            variant="ghost"
            size="sm"
            className={BUTTON}
            // If the artifact can't be read, keep what is on screen.
            onClick={() => selectedPath && selectArtifact(selectedPath).then(onRefreshed, () => {})}
          >
            <RotateCw aria-hidden />
            <span className={LABEL}>Refresh</span>
          </Button>
          {selectedPath && (
            <Button variant="ghost" size="sm" className={BUTTON} onClick={() => void openWithSystem(selectedPath)}>
              <SquareArrowOutUpRight aria-hidden />
              <span className={LABEL}>Open</span>
            </Button>
          )}
          <IconButton
            icon={isFullscreen ? <Minimize2 /> : <Maximize2 />}
            label={isFullscreen ? 'Exit fullscreen' : 'Enter fullscreen'}
            onClick={toggle}
            className="size-7 p-0"
          />
        </div>
      </header>
    </div>
  );
}
