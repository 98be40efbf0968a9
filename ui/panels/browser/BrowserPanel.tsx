// A web page in the work panel, or the preview of one of the session's HTML files. The page itself is an embedded view,
// which the main process places over the placeholder here.
import { Globe } from 'lucide-react';
import { useState } from 'react';
import { buildVexelFileUrl } from '@/shared/constants/schemes';
import { cn } from '@/ui/foundation/kit/cn';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { workTabLabel, type WorkTabInstance } from '@/ui/foundation/panel/workTabs';
import { BrowserActionsMenu } from './BrowserActionsMenu';
import { BrowserNavButtons } from './BrowserNavButtons';
import { BrowserUrlField } from './BrowserUrlField';
import { HtmlPreviewChrome } from './HtmlPreviewChrome';
import { HtmlPreviewSourceView } from './HtmlPreviewSourceView';
import { previewSuffix } from './previewSuffix';
import { useBrowserBounds } from './useBrowserBounds';
import { useBrowserView } from './useBrowserView';

const STOPPED = 'This page crashed. Reload it to continue.';
const NOT_OPENED = 'This page could not be opened. Reload to try again.';

interface BrowserPanelProps {
  sessionId: string;
  cwd: string | null;
  tab: WorkTabInstance;
  /** A new object each time the user opens or selects the tab. */
  picked?: object;
}

/** Only mounted for the active tab. The embedded views of the other tabs continue to exist. */
export function BrowserPanel({ sessionId, cwd, tab, picked }: BrowserPanelProps) {
  const { id: tabId, sourcePath, viewMode } = tab;
  const previewUrl = sourcePath === undefined ? undefined : buildVexelFileUrl(sessionId, sourcePath);
  const inSourceMode = sourcePath !== undefined && viewMode === 'source';
  const { nav, isLoading, load } = useBrowserView(sessionId, tabId, previewUrl);
  const isGone = nav?.isGone && !isLoading;
  const [placeholder, setPlaceholder] = useState<HTMLElement | null>(null);
  // Hide the view if it has no page yet, or if its page has crashed.
  const hasPage = nav?.url && !nav.isGone;
  useBrowserBounds(hasPage ? placeholder : null);

  return (
    <div className="flex h-full min-w-0 flex-col">
      <div className="relative flex h-9.25 shrink-0 items-center gap-1 border-b px-2">
        <BrowserNavButtons
          canGoBack={nav?.canGoBack ?? false}
          canGoForward={nav?.canGoForward ?? false}
          isLoading={isLoading}
        />
        {sourcePath === undefined || previewUrl === undefined ? (
          <>
            <BrowserUrlField nav={nav} remembered={tab.url} awaited={tab.url ? undefined : picked} onSubmit={load} />
            <BrowserActionsMenu hasPage={!!nav?.url} />
          </>
        ) : (
          <HtmlPreviewChrome
            {...{ sessionId, tabId, cwd, sourcePath, inSourceMode }}
            displaySuffix={previewSuffix(nav?.url ?? '', previewUrl) ?? ''}
          />
        )}
        {isLoading && (
          <div aria-hidden className="absolute inset-x-0 -bottom-px h-0.5 overflow-hidden">
            <div className="h-full w-1/3 animate-pulse bg-accent" />
          </div>
        )}
      </div>
      <div className="min-h-0 flex-1">
        {inSourceMode ? (
          <HtmlPreviewSourceView cwd={cwd} sourcePath={sourcePath} sessionId={sessionId} />
        ) : (
          <PaneNotice
            ref={setPlaceholder}
            // Has the focus until the page is visible, and ignores what the user types, even Tab. Otherwise, a password
            // that is typed too early would go to the prompt.
            tabIndex={-1}
            data-takes-text="view"
            onKeyDown={(event) => {
              if (event.key === 'Tab' && !event.shiftKey) event.preventDefault();
            }}
            // A menu hides the page. A click that closes the menu doesn't move the focus from the user's text to the page.
            onMouseDown={(event) => hasPage && event.preventDefault()}
            className="outline-none"
          >
            <Globe className={cn(isLoading && 'animate-pulse')} />
            {isGone ? <p role="alert">{nav.url ? STOPPED : NOT_OPENED}</p> : workTabLabel(tab)}
          </PaneNotice>
        )}
      </div>
    </div>
  );
}
