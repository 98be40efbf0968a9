// What other parts of the page do when something happens to a session. Each sets its own when the page starts.
import type { SessionScope } from '@/shared/types/session';

export const sessionHooks = {
  /** A turn of this mode ended as it should. */
  turnCompleted(_scope: SessionScope): void {},
  /** These sessions exist no longer; each is named by its own id and by the harness's. */
  sessionsGone(_ids: ReadonlySet<string>): void {},
};
