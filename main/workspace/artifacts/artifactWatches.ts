// While the page watches a design session, sends it the session's artifacts immediately and after each change.
import type { Emit } from '@/bridge/events';
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { makePrivateDirSync } from '@/main/core/privateFiles';
import { ChangeReporter } from '@/main/core/watch/changeReporter';
import { type ArtifactPreview, type ArtifactSummary, defaultPreviewArtifact } from '@/shared/types/artifacts';
import type { ArtifactService } from './artifactService';
import { isSkipped } from './artifactTree';

/** A page is written in many steps, so changes are reported once they pause for this long. */
const WATCH_DEBOUNCE_MS = 150;

const log = createLogger('artifacts');

interface Watch {
  root: string;
  sessionId: string;
  reporter: ChangeReporter;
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
    const sendUpdate = async () => {
      // After the watch has ended, the folder may have been deleted with its session.
      if (!this.watches.has(watch)) return;
      createFolder(root);
      const artifacts = await this.artifactService.listArtifacts(root);
      const preview = await this.readPreview(artifacts);
      if (this.watches.has(watch)) this.emit({ type: 'artifactChanged', artifacts, preview, sessionId });
    };
    const reporter = new ChangeReporter({ debounceMs: WATCH_DEBOUNCE_MS, report: sendUpdate });
    const watch: Watch = { root, sessionId, reporter };
    this.watches.add(watch);
    // The first list is sent as soon as the watch has begun. The reporter waits for it before it reports the next change.
    await reporter.subscribeTo(root, { isIgnored: isSkipped, isOutdated: () => sendUpdate().then(() => false) });
  }

  /** Ends the watches of this folder or this session, or all watches if neither is given. */
  stop({ root, sessionId }: Partial<Pick<Watch, 'root' | 'sessionId'>> = {}): void {
    for (const watch of [...this.watches]) {
      if (watch.root !== (root ?? watch.root) || watch.sessionId !== (sessionId ?? watch.sessionId)) continue;
      this.watches.delete(watch);
      watch.reporter.dispose();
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

/** The agent may have removed the folder to start again. */
function createFolder(root: string): void {
  try {
    makePrivateDirSync(root);
  } catch {
    // There is nothing to show then.
  }
}
