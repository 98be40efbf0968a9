// The browser tabs of the work panel with their embedded views, and the opening of HTML previews in the system's
// browser.
import { z } from 'zod';
import { contentTypeFor, realPathWithin } from '@/main/core/schemes/sessionFileScheme';
import { EMPTY_NAV_STATE } from '@/main/workspace/browserViews/browserViewController';
import { localCwd } from '@/shared/utils/sessions';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const text = z.string().min(1);
const viewSchema = z.object({ sessionId: text });
const urlSchema = z.object({ url: text });
const boundsSchema = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });
const previewSchema = z.object({ sessionId: text, relPath: text });

export function browserHandlers(services: IpcServices): Handlers {
  const { browserViewManager: views } = services;
  return {
    browserSetActiveViewId: on(viewSchema, ({ sessionId }) => views.setActiveSession(sessionId)),
    browserClose: on(viewSchema, ({ sessionId }) => views.closeSession(sessionId)),
    browserLoadURL: on(urlSchema, ({ url }) => {
      views.active()?.loadURL(url);
    }),
    browserSetBounds: on(boundsSchema, (bounds) => {
      views.active()?.setBounds(bounds);
    }),
    browserGoBack: () => views.active()?.goBack(),
    browserGoForward: () => views.active()?.goForward(),
    browserReload: () => views.active()?.reload(),
    browserStop: () => views.active()?.stop(),
    browserOpenDevTools: () => views.active()?.openDevTools(),
    browserShow: () => views.active()?.show(),
    browserHide: () => views.active()?.hide(),
    browserGetNavState: () => views.active()?.getNavState() ?? EMPTY_NAV_STATE,
    htmlPreviewOpenExternally: on(previewSchema, (request) => openPreview(services, request)),
  };
}

/** Opens only HTML files inside the session's folder. For other files, the system might start any program. */
async function openPreview(
  { host, sessionStore }: IpcServices,
  { sessionId, relPath }: z.output<typeof previewSchema>,
): Promise<void> {
  const cwd = localCwd(await sessionStore.get(sessionId));
  const file = cwd ? await realPathWithin(cwd, relPath).catch(() => null) : null;
  if (file && contentTypeFor(file).startsWith('text/html')) await host.editor.openFile(file);
}
