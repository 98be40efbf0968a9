// While the page watches a design session, sends it the session's artifacts immediately and after each change.
import type { Emit } from '@/bridge/events';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { type ArtifactPreview, type ArtifactSummary, defaultPreviewArtifact } from '@/shared/types/artifacts';
import type { ArtifactService } from './artifactService';

const log = createLogger('artifacts');

interface Watch {
  root: string;
  sessionId: string;
  end(): void;
}

export class ArtifactWatches {
  private readonly watches = new Set<Watch>();

  constructor(
    private readonly artifactService: ArtifactService,
    private readonly emit: Emit,
  ) {}

  /** Resolves after the page has received the first list. */
  async watch(root: string, sessionId: string): Promise<void> {
    this.stop({ root, sessionId });
    let lastUpdate = 0;
    const sendUpdate = async () => {
      const update = ++lastUpdate;
      const artifacts = await this.artifactService.listArtifacts(root);
      const preview = await this.readPreview(artifacts);
      // A later update has begun, or the watch has ended.
      if (update !== lastUpdate || !this.watches.has(watch)) return;
      this.emit({ type: 'artifactChanged', artifacts, preview, sessionId });
    };
    const watch: Watch = { root, sessionId, end: this.artifactService.watchArtifact(root, () => void sendUpdate()) };
    this.watches.add(watch);
    await sendUpdate();
  }

  /** Ends the watches of this folder or this session, or all watches if neither is given. */
  stop({ root, sessionId }: Partial<Pick<Watch, 'root' | 'sessionId'>> = {}): void {
    for (const watch of [...this.watches]) {
      if (watch.root !== (root ?? watch.root) || watch.sessionId !== (sessionId ?? watch.sessionId)) continue;
      this.watches.delete(watch);
      watch.end();
    }
  }

  /**
   * Returns null if there is no preview, or if it is too large or was just deleted. The page can still show the other
   * artifacts then.
   */
  private async readPreview(artifacts: readonly ArtifactSummary[]): Promise<ArtifactPreview | null> {
    const artifact = defaultPreviewArtifact(artifacts);
    if (!artifact) return null;
    const { path, kind } = artifact;
    try {
      return { path, kind, content: await this.artifactService.readArtifact(path) };
    } catch (error) {
      log.warn({ error: loggedMessage(error) }, 'the preview of an artifact could not be read');
      return null;
    }
  }
}
