// A list for searching and selecting one of an account's organizations.
import { Search } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useState } from 'react';
import type { Organization } from '@/shared/types/account';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { cn } from '@/ui/foundation/kit/cn';

const RENDER_LIMIT = 100;

interface OrgSelectionPickerProps {
  organizations: readonly Organization[];
  onSelect(orgId: string): void;
  disabled?: boolean;
}

export function OrgSelectionPicker({ organizations, onSelect, disabled = false }: OrgSelectionPickerProps) {
  const listId = useId();
  const [query, setQuery] = useState('');
  const [highlight, setHighlight] = useState(-1);
  const matches = organizations.filter(({ name }) => name.toLowerCase().includes(query.toLowerCase()));
  const rows = matches.slice(0, RENDER_LIMIT);
  const activeId = rows[highlight] && `${listId}-${highlight}`;

  useEffect(() => {
    if (activeId) document.getElementById(activeId)?.scrollIntoView({ block: 'nearest' });
  }, [activeId]);

  function search(text: string) {
    setQuery(text);
    setHighlight(-1);
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'ArrowDown') setHighlight(Math.min(highlight + 1, rows.length - 1));
    else if (event.key === 'ArrowUp') setHighlight(Math.max(highlight - 1, 0));
    else if (event.key === 'Escape' && query) search('');
    else if (event.key === 'Enter') {
      const row = rows[Math.max(highlight, 0)];
      if (row && !disabled) onSelect(row.id);
    } else return;
    event.preventDefault();
  }

  return (
    <div className="rounded-lg border border-border-emphasis bg-surface shadow-md transition-colors has-[input:focus]:border-accent">
      <label className="flex h-9 items-center gap-2 border-b px-3">
        <Search aria-hidden className="size-3.5 text-muted-foreground" />
        <input
          autoFocus
          role="combobox"
          aria-label="Search organizations"
          aria-autocomplete="list"
          aria-expanded={rows.length > 0}
          aria-controls={listId}
          aria-activedescendant={activeId}
          placeholder="Search organizations…"
          spellCheck={false}
          value={query}
          onChange={(event) => search(event.target.value)}
          onKeyDown={onKeyDown}
          className="h-full min-w-0 flex-1 outline-none"
        />
      </label>
      {rows.length === 0 ? (
        <p className="px-3 py-2.5 wrap-anywhere text-muted-foreground">No organizations match “{query}”.</p>
      ) : (
        <div id={listId} role="listbox" aria-label="Organizations" className="max-h-60 scroll-py-1 overflow-y-auto p-1">
          {rows.map(({ id, name }, index) => (
            <button
              key={index}
              id={`${listId}-${index}`}
              type="button"
              role="option"
              aria-selected={index === highlight}
              tabIndex={-1}
              disabled={disabled}
              // Keep the focus in the search field, even if the selection fails.
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => onSelect(id)}
              className={cn(
                'block h-8 w-full truncate rounded-md px-2 text-left disabled:opacity-50',
                index === highlight ? 'bg-selected' : 'enabled:hover:bg-hover',
              )}
            >
              {showInvisibleCharacters(name)}
            </button>
          ))}
        </div>
      )}
      {matches.length > RENDER_LIMIT && (
        <p className="border-t px-3 py-2 text-xs text-muted-foreground">
          {matches.length - RENDER_LIMIT} more — refine your search
        </p>
      )}
    </div>
  );
}
