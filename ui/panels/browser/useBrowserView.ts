// The state of a browser tab's embedded view, and the first page that the view loads.
import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { MainEvent } from '@/bridge/events';
import { type BrowserNavState, browserViewId } from '@/shared/types/browserViews';
import { normalizeUrl } from '@/shared/utils/externalUrl';
import { ipc } from '@/ui/foundation/ipc';
import { focusWebPage } from '@/ui/foundation/kit/returnFocus';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';
import { useMainEvents } from '@/ui/foundation/useMainEvents';
import { previewSuffix } from './previewSuffix';

/**
 * Selects the view of a tab; from then on, all browser operations apply to it. `previewUrl` is the address of the file
 * that the tab previews. `nav` is null until the main process has answered, and a new object after each change.
 */
export function useBrowserView(sessionId: string, tabId: string, previewUrl: string | undefined) {
  const viewId = browserViewId(sessionId, tabId);
  const { getTabs, setBrowserUrl, setBrowserTitle } = useWorkPanelStore((state) => state);
  const [nav, setNav] = useState<BrowserNavState | null>(null);
  const [isLoading, setLoading] = useState(false);
  const last = useRef<{ nav?: BrowserNavState; isLoading?: boolean }>({});

  const onEvent = useCallback(
    (event: MainEvent) => {
      if (event.type === 'browserLoading' && event.sessionId === viewId) {
        last.current.isLoading = event.isLoading;
        setLoading(event.isLoading);
      } else if (event.type === 'browserNavState' && event.sessionId === viewId) {
        const { url, title = '' } = event;
        // Most pages report their title a moment after their address. If a page never reports one, the tab must not
        // keep the title of the previous page.
        if (title || !last.current.isLoading) setBrowserTitle(sessionId, tabId, title);
        // The tab may already have the address of the next page. An event from the previous page must not replace it.
        if (url && url !== last.current.nav?.url) setBrowserUrl(sessionId, tabId, url);
        last.current.nav = event;
        setNav(event);
      }
    },
    [viewId, sessionId, tabId, setBrowserUrl, setBrowserTitle],
  );
  useMainEvents(onEvent);

  useEffect(() => {
    void ipc.browserSetActiveViewId(viewId);
    void ipc.browserGetNavState().then((answer) => {
      // If an event has already arrived, it is newer than this reply.
      if (last.current.nav) return;
      last.current.nav = answer;
      setNav(answer);
      // The page may have been loaded while another tab was active.
      if (answer.title) setBrowserTitle(sessionId, tabId, answer.title);
    });
  }, [viewId, sessionId, tabId, setBrowserTitle]);

  const load = (text: string) => {
    // Stored now, because the user may leave the tab or quit the application before the page has been loaded.
    setBrowserUrl(sessionId, tabId, normalizeUrl(text));
    void ipc.browserLoadURL(text);
    focusWebPage();
  };

  const join = useEffectEvent(() => {
    if (!nav) return;
    // The page crashed while another tab was active.
    if (nav.isGone) return void ipc.browserReload();
    const remembered = getTabs(sessionId).instances.find(({ id }) => id === tabId)?.url;
    const hasLeftFile = previewUrl !== undefined && previewSuffix(nav.url, previewUrl) === null;
    // A view that has its page keeps it, with its form input and scroll position.
    const wanted = nav.url === '' ? remembered : hasLeftFile && previewUrl;
    if (wanted) void ipc.browserLoadURL(wanted);
    else if (nav.url && nav.url !== remembered) setBrowserUrl(sessionId, tabId, nav.url);
  });
  const isKnown = nav !== null;
  useEffect(() => join(), [isKnown, previewUrl]);

  return { nav, isLoading, load };
}
