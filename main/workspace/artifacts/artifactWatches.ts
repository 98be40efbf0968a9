// Tells the page what a design session has made, at once and after each change, for as long as the page watches it.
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

  /** Settles when the page has been told for the first time. */
  async watch(root: string, sessionId: string): Promise<void> {
    this.stop({ root, sessionId });
    let lastTelling = 0;
    const tell = async () => {
      const telling = ++lastTelling;
      const artifacts = await this.artifactService.listArtifacts(root);
      const preview = await this.readPreview(artifacts);
      // A later one began meanwhile, or nobody watches any more.
      if (telling !== lastTelling || !this.watches.has(watch)) return;
      this.emit({ type: 'artifactChanged', artifacts, preview, sessionId });
    };
    const watch: Watch = { root, sessionId, end: this.artifactService.watchArtifact(root, () => void tell()) };
    this.watches.add(watch);
    await tell();
  }

  /** Those of this folder, of this session, or simply all. */
  stop({ root, sessionId }: Partial<Pick<Watch, 'root' | 'sessionId'>> = {}): void {
    for (const watch of [...this.watches]) {
      if (watch.root !== (root ?? watch.root) || watch.sessionId !== (sessionId ?? watch.sessionId)) continue;
      this.watches.delete(watch);
      watch.end();
    }
  }

  /** Null also for one that is too large or has just gone: the others can be seen all the same. */
  private async readPreview(artifacts: readonly ArtifactSummary[]): Promise<ArtifactPreview | null> {
    const artifact = defaultPreviewArtifact(artifacts);
    if (!artifact) return null;
    const { path, kind } = artifact;
    try {
      return { path, kind, content: await this.artifactService.readArtifact(path) };
    } catch (error) {
      log.warn({ error: loggedMessage(error) }, 'an artifact has no preview');
      return null;
    }
  }
}
