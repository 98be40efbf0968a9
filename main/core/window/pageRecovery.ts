// Restores the page if its process dies or hangs: reloads it up to three times with growing delays, then shows the
// crash page.
import type { AppWindow } from '@/shell/contract';
import { createLogger } from '../logging';
import { isAppQuitting } from '../quitting';

const log = createLogger('window.recovery');

/** Part of the crash page's address. It consists of letters and hyphens, so that encoding doesn't change it. */
export const CRASH_PAGE_MARKER = 'vexel-crash-page';

export const DEFAULT_RECOVERY_TIMING = {
  maxAutoAttempts: 3,
  backoffBaseMs: 1000,
  healthyMs: 60_000,
  unresponsiveGraceMs: 30_000,
};

export interface RecoveryActions {
  loadApp(): void;
  showCrashPage(): void;
}

export function installRendererRecovery(
  window: AppWindow,
  actions: RecoveryActions,
  timing: Partial<typeof DEFAULT_RECOVERY_TIMING> = {},
): void {
  const { maxAutoAttempts, backoffBaseMs, healthyMs, unresponsiveGraceMs } = { ...DEFAULT_RECOVERY_TIMING, ...timing };
  const { page } = window;
  let attempt = 0;
  let crashPageUp = false;
  let reloadTimer: NodeJS.Timeout | undefined;
  let healthyTimer: NodeJS.Timeout | undefined;
  let unresponsiveTimer: NodeJS.Timeout | undefined;

  const isDestroyed = () => window.isDestroyed() || page.isDestroyed();
  const isGone = () => isDestroyed() || isAppQuitting();
  const isCrashPageShowing = () => page.getUrl().includes(CRASH_PAGE_MARKER);
  const endGrace = () => {
    clearTimeout(unresponsiveTimer);
    unresponsiveTimer = undefined;
  };

  function recover(kind: string): void {
    if (isGone()) return;
    if (crashPageUp) {
      log.error(`renderer died while the crash page was up (${kind}) — waiting for manual action`);
      return;
    }
    attempt += 1;
    clearTimeout(healthyTimer);
    clearTimeout(reloadTimer);
    if (attempt > maxAutoAttempts) {
      log.error({ attempt }, `renderer recovery budget exhausted (${kind}) — showing crash page`);
      crashPageUp = true;
      actions.showCrashPage();
      return;
    }
    const delayMs = backoffBaseMs * 2 ** (attempt - 1);
    log.warn({ attempt, delayMs }, `scheduling renderer reload (${kind})`);
    reloadTimer = setTimeout(() => {
      if (isGone()) return;
      log.info({ attempt }, 'reloading renderer');
      actions.loadApp();
    }, delayMs);
  }

  page.on('gone', ({ reason, exitCode }) => {
    log.warn({ reason, exitCode }, 'renderer process gone');
    if (isDestroyed() || reason === 'clean-exit') return;
    endGrace();
    recover(`gone:${reason}`);
  });

  page.on('unresponsive', () => {
    if (isDestroyed() || unresponsiveTimer) return;
    log.warn({ graceMs: unresponsiveGraceMs }, 'renderer unresponsive');
    unresponsiveTimer = setTimeout(() => {
      unresponsiveTimer = undefined;
      if (isGone() || crashPageUp || page.isCrashed()) return;
      page.crash();
    }, unresponsiveGraceMs);
  });

  page.on('responsive', () => {
    if (!unresponsiveTimer) return;
    endGrace();
    log.info('renderer responsive again');
  });

  page.on('navigated', () => {
    if (!crashPageUp || isCrashPageShowing()) return;
    crashPageUp = false;
    attempt = 0;
    log.info('manual reload — resetting recovery budget');
  });

  page.on('loaded', () => {
    endGrace();
    if (isCrashPageShowing()) return;
    clearTimeout(healthyTimer);
    healthyTimer = setTimeout(() => {
      if (attempt === 0) return;
      log.info({ attempt }, 'renderer healthy — resetting recovery budget');
      attempt = 0;
    }, healthyMs);
  });

  window.on('closed', () => {
    clearTimeout(reloadTimer);
    clearTimeout(healthyTimer);
    endGrace();
  });
}
