// The page that the window shows if the application's own page keeps crashing. It doesn't depend on any other file.
import { APP_NAME } from '@/shared/constants/app';
import type { AppWindow } from '@/shell/contract';
import { createLogger } from '../logging';
import { CRASH_PAGE_MARKER } from './pageRecovery';

const log = createLogger('window.crashPage');

const escapeAttr = (text: string): string => text.replaceAll('&', '&amp;').replaceAll('"', '&quot;');

export interface CrashPageColors {
  background: string;
  foreground: string;
}

export function rendererCrashPageHtml(appUrl: string, { background, foreground }: CrashPageColors): string {
  return `<!doctype html><!-- ${CRASH_PAGE_MARKER} -->
<html lang="en"><meta charset="utf-8"><title>${APP_NAME}</title>
<style>
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; padding: 24px; box-sizing: border-box;
    background: ${background}; color: ${foreground}; font: 14px/22px system-ui, sans-serif; text-align: center; }
  main { max-width: 420px; }
  h1 { margin: 0 0 8px; font-size: 18px; font-weight: 600; }
  p { margin: 0 0 20px; opacity: .75; text-wrap: balance; }
  a { display: inline-block; padding: 7px 16px; border-radius: 8px; background: ${foreground}; color: ${background};
    font-weight: 500; text-decoration: none; }
</style>
<main>
<h1>${APP_NAME} stopped rendering</h1>
<p>The interface crashed and could not recover on its own. Conversations are saved on disk and reopen where you left them.</p>
<a href="${escapeAttr(appUrl)}">Reload ${APP_NAME}</a>
</main>
</html>`;
}

export function showRendererCrashPage(window: AppWindow, appUrl: string, colors: CrashPageColors): void {
  log.warn('showing renderer crash page');
  const html = encodeURIComponent(rendererCrashPageHtml(appUrl, colors));
  window.page.load(`data:text/html;charset=utf-8,${html}`).catch((error: unknown) => {
    log.error('renderer crash page failed to load', error);
  });
}
