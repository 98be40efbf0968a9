// Notifies the page when the list of installed skills changes, whatever caused the change. The agent creates the folder
// on its first run, and the folder may be deleted and created again.
import type { Emit } from '@/bridge/events';
import { createLogger } from '@/main/core/logging';
import { ChangeReporter } from '@/main/core/watch/changeReporter';
import type { SkillSummary } from '@/shared/types/skills';

const SKILLS_IGNORED = /(^|[/\\])(node_modules|\.git)([/\\]|$)/;
const DEBOUNCE_MS = 300;

const log = createLogger('skillsWatcher');

interface SkillsWatcherDeps {
  skillsService: { list(): Promise<SkillSummary[]> };
  post: Emit;
  debounceMs?: number;
}

export class SkillsWatcher {
  /** Undefined while the watcher is stopped. */
  private reporter: ChangeReporter | undefined;

  constructor(private readonly deps: SkillsWatcherDeps) {}

  /** Also reports the skills that already exist. */
  start(root: string): void {
    this.stop();
    const { skillsService, post, debounceMs = DEBOUNCE_MS } = this.deps;
    let lastKey = '';
    const scan = async () => {
      try {
        const skills = await skillsService.list();
        const key = JSON.stringify(
          skills.map((skill) => [skill.dirName, skill.name, skill.description, skill.updatedAt]),
        );
        if (key === lastKey || reporter !== this.reporter) return;
        lastKey = key;
        post({ type: 'skillsChanged', skills });
      } catch (error) {
        log.warn('scan failed', error);
      }
    };
    const reporter = new ChangeReporter({ debounceMs, report: scan });
    this.reporter = reporter;
    void reporter.subscribeTo(root, { isIgnored: (folder) => SKILLS_IGNORED.test(folder) });
  }

  stop(): void {
    this.reporter?.dispose();
    this.reporter = undefined;
  }
}
