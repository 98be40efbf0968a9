// A search result: the conversation's title, and a snippet in which the search terms are highlighted.
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { orderedMatchedTerms, phraseRegExp } from '@/shared/utils/searchText';
import { cn } from '@/ui/foundation/kit/cn';
import { relativeLabel } from '@/ui/foundation/kit/time';
import { useTimeLabel } from '@/ui/foundation/kit/useTimeLabel';
import { splitWithNormalizedMatch } from './phraseMatch';

interface HighlightProps {
  text: string;
  terms: readonly string[];
}

function Highlight({ text, terms }: HighlightProps) {
  if (terms.length === 0) return text;
  const sources = orderedMatchedTerms(terms).map((term) => phraseRegExp(term).source);
  return splitWithNormalizedMatch(text, new RegExp(`(?:${sources.join('|')})`, 'giu')).map((piece, index) =>
    index % 2 === 0 ? (
      piece
    ) : (
      <mark key={index} className="rounded-sm bg-accent-soft font-medium text-foreground">
        {piece}
      </mark>
    ),
  );
}

function Age({ time }: { time: string }) {
  return useTimeLabel((now) => relativeLabel(Date.parse(time), now));
}

interface HitRowProps {
  id: string;
  hit: SessionSearchHit;
  active: boolean;
  /** The conversation is being opened. */
  busy: boolean;
  onOpen(): void;
  onActivate(): void;
}

export const HitRow = ({ id, hit, active, busy, onOpen, onActivate }: HitRowProps) => (
  <button
    id={id}
    type="button"
    role="option"
    aria-selected={active}
    tabIndex={-1}
    onClick={onOpen}
    // Don't use `onMouseEnter`: results that appear under a resting pointer must not change the keyboard's selection.
    onMouseMove={onActivate}
    className={cn('block w-full rounded-md px-3 py-2 text-left', active && 'bg-selected')}
  >
    <span className="flex items-baseline gap-3">
      <span dir="auto" className="min-w-0 flex-1 truncate font-medium">
        {hit.title}
      </span>
      <span className="shrink-0 text-xs text-muted-foreground">
        {busy ? 'importing…' : hit.updatedAt && <Age time={hit.updatedAt} />}
      </span>
    </span>
    <span dir="auto" className="block truncate text-muted-foreground">
      <Highlight text={hit.snippet} terms={hit.matchedTerms} />
    </span>
  </button>
);
