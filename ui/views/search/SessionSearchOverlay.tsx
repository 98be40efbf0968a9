// The search overlay, opened with Ctrl+K or Cmd+K. It finds conversations by their text and scrolls to the hit.
import { Search } from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useId, useLayoutEffect, useRef, useState } from 'react';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { latinKey } from '@/shared/utils/latinKey';
import { useExitToConversation } from '@/ui/foundation/exitToConversation';
import { cn } from '@/ui/foundation/kit/cn';
import { Dialog, DialogContent, DialogTitle } from '@/ui/foundation/kit/Dialog';
import { CLOSES_IMMEDIATELY } from '@/ui/foundation/kit/menuClasses';
import { useAnnouncement } from '@/ui/foundation/kit/StatusRegion';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { HitRow } from './HitRow';
import { openSearchHit } from './openSearchHit';
import { useSessionSearch } from './useSessionSearch';

const setOpen = (open: boolean): void => useUiStore.getState().setSearchOpen(open);

/** The focused element receives the key first. In a terminal, for example, Ctrl+K edits the line. */
function useSearchShortcut(): void {
  useEffect(() => {
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      const { ctrlKey, metaKey, shiftKey, altKey, repeat } = event;
      if (latinKey(event) !== 'k' || !(ctrlKey || metaKey) || shiftKey || altKey) return;
      event.preventDefault();
      if (!repeat) setOpen(!useUiStore.getState().searchOpen);
    };
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);
}

export function SessionSearchOverlay() {
  useSearchShortcut();
  const open = useUiStore((state) => state.searchOpen);
  const { onCloseAutoFocus } = useExitToConversation(open, () => setOpen(false));
  return (
    <Dialog open={open} onOpenChange={setOpen}>
      <DialogContent
        aria-describedby={undefined}
        onCloseAutoFocus={onCloseAutoFocus}
        // While the user is composing a word, Escape cancels the word, not the search.
        onEscapeKeyDown={(event) => event.isComposing && event.preventDefault()}
        overlayClassName="bg-overlay/40 contain-layout contain-paint contain-style"
        className={cn(
          'top-[11vh] bottom-auto my-0 max-h-[70vh] w-[94vw] max-w-[55rem] gap-0 overflow-hidden p-0',
          'bg-raised/85 backdrop-blur-xl',
          'transition-[opacity,scale] duration-150 data-[state=open]:animate-none starting:scale-96 starting:opacity-0',
          CLOSES_IMMEDIATELY,
        )}
      >
        <DialogTitle className="sr-only">Search sessions</DialogTitle>
        <SearchPanel />
      </DialogContent>
    </Dialog>
  );
}

/** Mounted only while the overlay is open, so that each search starts empty. */
function SearchPanel() {
  const isOpen = useRef(true);
  useEffect(() => () => void (isOpen.current = false), []);
  const busy = useRef(false);
  const [busyHit, setBusyHit] = useState<string>();
  const open = (hit: SessionSearchHit) => void openSearchHit(hit, { isOpen, busy, setBusyHit });
  const [query, setQuery] = useState('');
  const { status, hits, error, isAnswered } = useSessionSearch(query);
  const notice = status === 'done' && hits.length === 0 ? 'No results' : error;
  useAnnouncement(notice);
  const [chosen, setChosen] = useState<{ hits: typeof hits; index: number }>();
  // New hits reset the selection to the first one.
  const active = chosen?.hits === hits ? chosen.index : 0;
  const activate = (index: number) => setChosen({ hits, index });
  const id = useId();
  const list = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    list.current?.querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest' });
  }, [hits, active]);

  // If the user presses Enter before the results for the current text arrive, open the first of those results, not one
  // of the previous results.
  const isAwaited = useRef(false);
  const onAnswer = useEffectEvent(() => {
    if (isAwaited.current && hits[0]) open(hits[0]);
    isAwaited.current = false;
  });
  useEffect(() => {
    if (isAnswered) onAnswer();
  }, [isAnswered]);

  function handleKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    const hit = hits[active];
    isAwaited.current = event.key === 'Enter' && !isAnswered && chosen?.hits !== hits;
    if (event.key === 'ArrowDown') activate(Math.max(0, Math.min(active + 1, hits.length - 1)));
    else if (event.key === 'ArrowUp') activate(Math.max(0, active - 1));
    else if (event.key === 'Enter' && hit && !isAwaited.current) open(hit);
    else return;
    event.preventDefault();
  }

  return (
    <>
      <div className="flex h-12 shrink-0 items-center gap-3 px-4">
        <Search aria-hidden className="text-muted-foreground" />
        <input
          role="combobox"
          aria-label="Search sessions"
          aria-expanded={hits.length > 0}
          aria-controls={id}
          aria-activedescendant={hits.length > 0 ? `${id}-${active}` : undefined}
          autoComplete="off"
          spellCheck={false}
          placeholder="Search sessions"
          value={query}
          onChange={({ target }) => {
            setQuery(target.value);
            setChosen(undefined);
          }}
          onKeyDown={handleKeyDown}
          className="min-w-0 flex-1 bg-transparent text-lg outline-none placeholder:text-muted-foreground"
        />
        {status === 'loading' && <span className="animate-fade-in text-muted-foreground">searching…</span>}
      </div>
      {status !== 'idle' && (
        <div className="min-h-0 scroll-py-1.5 overflow-y-auto border-t p-1.5">
          {notice && <p className="px-3 py-2 text-muted-foreground">{notice}</p>}
          {/* A click on a row must not take the focus from the search field. */}
          <div
            {...USER_CONTENT}
            ref={list}
            id={id}
            role="listbox"
            aria-label="Sessions"
            onMouseDown={(event) => event.preventDefault()}
          >
            {hits.map((hit, index) => (
              <HitRow
                key={hit.harnessSessionId}
                id={`${id}-${index}`}
                hit={hit}
                active={index === active}
                busy={hit.harnessSessionId === busyHit}
                onOpen={() => open(hit)}
                onActivate={() => index !== active && activate(index)}
              />
            ))}
          </div>
        </div>
      )}
    </>
  );
}
