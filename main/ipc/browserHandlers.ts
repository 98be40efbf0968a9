// The browser tabs of the work panel with their embedded views, and the opening of HTML previews in the system's
// browser.
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import { contentTypeFor, realPathWithin } from '@/main/core/schemes/sessionFileScheme';
import { EMPTY_NAV_STATE } from '@/main/workspace/browserViews/browserViewController';
import { localCwd } from '@/shared/utils/sessions';
import { registerHandler, registerPlainHandler, validate } from './registerHandler';
import type { IpcServices } from './services';

const text = z.string().min(1);
const viewSchema = z.object({ sessionId: text });
const urlSchema = z.object({ url: text });
const boundsSchema = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });
const previewSchema = z.object({ sessionId: text, relPath: text });

type BrowserServices = Pick<IpcServices, 'browserViewManager' | 'channels' | 'host' | 'sessionStore'>;

export function registerBrowserHandlers(services: BrowserServices): OperationName[] {
  const { browserViewManager: views, channels } = services;
  return [
    registerHandler(channels, 'browserSetActiveViewId', (payload) =>
      views.setActiveSession(validate('browserSetActiveViewId', viewSchema, payload).sessionId),
    ),
    registerHandler(channels, 'browserClose', (payload) =>
      views.closeSession(validate('browserClose', viewSchema, payload).sessionId),
    ),
    registerHandler(channels, 'browserLoadURL', (payload) => {
      const { url } = validate('browserLoadURL', urlSchema, payload);
      views.active()?.loadURL(url);
    }),
    registerHandler(channels, 'browserSetBounds', (payload) => {
      const bounds = validate('browserSetBounds', boundsSchema, payload);
      views.active()?.setBounds(bounds);
    }),
    registerPlainHandler(channels, 'browserFocus', () => views.active()?.focus()),
    registerPlainHandler(channels, 'browserGoBack', () => views.active()?.goBack()),
    registerPlainHandler(channels, 'browserGoForward', () => views.active()?.goForward()),
    registerPlainHandler(channels, 'browserReload', () => views.active()?.reload()),
    registerPlainHandler(channels, 'browserStop', () => views.active()?.stop()),
    registerPlainHandler(channels, 'browserOpenDevTools', () => views.active()?.openDevTools()),
    registerPlainHandler(channels, 'browserShow', () => views.active()?.show()),
    registerPlainHandler(channels, 'browserHide', () => views.active()?.hide()),
    registerPlainHandler(channels, 'browserGetNavState', () => views.active()?.getNavState() ?? EMPTY_NAV_STATE),
    registerHandler(channels, 'htmlPreviewOpenExternally', (payload) =>
      openPreview(services, validate('htmlPreviewOpenExternally', previewSchema, payload)),
    ),
  ];
}

/** Opens only HTML files inside the session's folder. For other files, the system might start any program. */
async function openPreview(
  { host, sessionStore }: BrowserServices,
  { sessionId, relPath }: z.output<typeof previewSchema>,
): Promise<void> {
  const cwd = localCwd(await sessionStore.get(sessionId));
  const file = cwd ? await realPathWithin(cwd, relPath).catch(() => null) : null;
  if (file && contentTypeFor(file).startsWith('text/html')) await host.editor.openFile(file);
}
